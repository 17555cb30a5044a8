/** Provides `import tesselwick` for the agent's Python scripts. */
export const PYTHON_MODULE = `"""Calls what the tesselwick program of the agent's shell can do.

    import tesselwick
    for capability in tesselwick.capabilities(): print(capability["name"], capability["summary"])
    tesselwick.call("chats.list", archived=True)
"""
import itertools, json, os, socket, threading


class TesselwickError(Exception):
    def __init__(self, error):
        super().__init__(error.get("message", "The call failed"))
        self.kind = error.get("kind", "failed")
        self.error = error


_lock = threading.Lock()
_ids = itertools.count(1)
_stream = None


def _ask(request):
    global _stream
    with _lock:
        if _stream is None:
            address, token = os.environ.get("TESSELWICK_CHANNEL"), os.environ.get("TESSELWICK_CHANNEL_TOKEN")
            if not address or not token:
                raise TesselwickError({"kind": "failed", "message": "This script was not started by a shell command of its own."})
            host, port = address.rsplit(":", 1)
            _stream = socket.create_connection((host, int(port))).makefile("rw", encoding="utf-8", newline="\\n")
            _stream.write(token + "\\n")
        _stream.write(json.dumps({"id": next(_ids), "request": request}) + "\\n")
        _stream.flush()
        line = _stream.readline()
    if not line:
        raise TesselwickError({"kind": "failed", "message": "The app closed the connection."})
    reply = json.loads(line)
    if reply.get("error"):
        raise TesselwickError(reply["error"])
    return reply


def capabilities():
    """What can be called: name, summary and the JSON Schema of the input of each."""
    return _ask({"kind": "describe"})["capabilities"]


def call(capability, *positional, **args):
    """Calls one capability and answers its result; raises TesselwickError with a kind."""
    if positional:
        names = next((each["positional"] for each in capabilities() if each["name"] == capability), [])
        if len(positional) > len(names):
            raise TypeError(f"{capability} takes {len(names)} arguments by position")
        args = {**dict(zip(names, positional)), **args}
    return _ask({"capability": capability, "args": args}).get("result")
`
