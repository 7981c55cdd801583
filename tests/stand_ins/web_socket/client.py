#!/usr/bin/python3
"""Speaks with an echo server at the URL that is given, and complains of what goes wrong."""
import asyncio
import sys

import websockets

# Also when this machine has much to do.
PATIENCE = {"open_timeout": None, "ping_timeout": None}


async def main(url):
    async with websockets.connect(url, subprotocols=["other", "echo"], max_size=None,
                                  **PATIENCE) as socket:
        assert socket.subprotocol == "echo", socket.subprotocol
        for message in ["", "Grüße", b"\x00\xff", b"x" * 1_500_000]:
            await socket.send(message)
            assert await socket.recv() == message
        await socket.send(["in ", "three ", "parts"])
        assert await socket.recv() == "in three parts"
        await (await socket.ping())
        await socket.send("leave")
        await socket.wait_closed()
        assert (socket.close_code, socket.close_reason) == (4000, "as you wish"), socket.close_code
    async with websockets.connect(url, max_size=None, **PATIENCE) as socket:
        await socket.send(b"x" * 2_000_001)
        await socket.wait_closed()
        assert socket.close_code == 1009, socket.close_code


asyncio.run(main(sys.argv[1]))
