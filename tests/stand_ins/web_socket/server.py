#!/usr/bin/python3
"""Sends back what comes, and says on its output where it is. With the argument "tls" it has a
certificate that nobody vouches for."""
import asyncio
import datetime
import http
import ssl
import sys
import tempfile

import websockets


async def echo(socket):
    async for message in socket:
        if message == "leave":
            await socket.close(4000, "as you wish")
        elif message == "parts":
            await socket.send(["in ", "three ", "parts"])
        else:
            await socket.send(message)


async def refuse(path, headers):
    if path.startswith("/secret") and headers.get("Authorization") != "Bearer key":
        return http.HTTPStatus.UNAUTHORIZED, [], b""
    return (http.HTTPStatus.FORBIDDEN, [], b"") if path.startswith("/forbidden") else None


def certificate():
    from cryptography import x509
    from cryptography.hazmat.primitives import hashes, serialization
    from cryptography.hazmat.primitives.asymmetric import ec
    key = ec.generate_private_key(ec.SECP256R1())
    name = x509.Name([x509.NameAttribute(x509.NameOID.COMMON_NAME, "localhost")])
    now = datetime.datetime.utcnow()
    made = (x509.CertificateBuilder().subject_name(name).issuer_name(name)
            .public_key(key.public_key()).serial_number(1)
            .not_valid_before(now - datetime.timedelta(hours=1))
            .not_valid_after(now + datetime.timedelta(hours=1)).sign(key, hashes.SHA256()))
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    with tempfile.NamedTemporaryFile() as file:
        file.write(key.private_bytes(serialization.Encoding.PEM,
                                     serialization.PrivateFormat.PKCS8,
                                     serialization.NoEncryption()))
        file.write(made.public_bytes(serialization.Encoding.PEM))
        file.flush()
        context.load_cert_chain(file.name)
    return context


async def main():
    tls = certificate() if "tls" in sys.argv else None
    async with websockets.serve(echo, "127.0.0.1", 0, process_request=refuse, ssl=tls,
                                max_size=None, ping_timeout=None) as server:
        port = server.sockets[0].getsockname()[1]
        print(f"{'wss' if tls else 'ws'}://127.0.0.1:{port}", flush=True)
        await asyncio.Future()


asyncio.run(main())
