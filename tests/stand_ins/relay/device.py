"""Another device of the user, with keys and ciphers from the libraries of this language."""
import base64
import json
import os
import struct

import zstandard
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import x25519
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.kdf.hkdf import HKDF

SALT = b"brask-relay-device-key-v1"
MAGIC = b"\xffOZ\x01"


class Device:
    def __init__(self, device_id):
        self.id = device_id
        self.secret = x25519.X25519PrivateKey.generate()
        self.public = self.secret.public_key().public_bytes(serialization.Encoding.Raw,
                                                            serialization.PublicFormat.Raw)

    def cipher(self, peer):
        """For messages between this device and the owner of that public key."""
        shared = self.secret.exchange(x25519.X25519PublicKey.from_public_bytes(peer))
        info = b"".join(sorted([self.public, peer]))
        return AESGCM(HKDF(hashes.SHA256(), 32, SALT, info).derive(shared))

    def seal(self, peer, text, compressed=False):
        plain = text.encode()
        if compressed:
            plain = MAGIC + struct.pack("<I", len(plain)) + zstandard.compress(plain)
        nonce = os.urandom(12)
        return {"encrypted_data": base64.b64encode(
                    self.cipher(peer).encrypt(nonce, plain, None)).decode(),
                "nonce": base64.b64encode(nonce).decode(),
                "accept_encoding": "zstd-1"}

    def open(self, peer, envelope):
        """The text, and whether it came compressed."""
        plain = self.cipher(peer).decrypt(base64.b64decode(envelope["nonce"], validate=True),
                                          base64.b64decode(envelope["encrypted_data"],
                                                           validate=True), None)
        if not plain.startswith(MAGIC):
            return plain.decode(), False
        size, = struct.unpack("<I", plain[4:8])
        text = zstandard.decompress(plain[8:], max_output_size=size)
        assert len(text) == size
        return text.decode(), True


def parse(text):
    try:
        return json.loads(text)
    except ValueError:
        return text
