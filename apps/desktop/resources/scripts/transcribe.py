# /// script
# requires-python = ">=3.10,<3.14"
# dependencies = ["faster-whisper>=1.1,<2"]
# ///
"""Turns recordings into text on this machine.

With --serve it answers each line {"audio": path, "language": code} with one line, until its input closes.
"""

import json
import sys
import time
from functools import cache

# What the libraries print must not be taken for an answer.
answers, sys.stdout = sys.stdout, sys.stderr


def say(record):
    print(json.dumps(record), file=answers, flush=True)


@cache
def load_model():
    from faster_whisper import WhisperModel

    model = WhisperModel("base", device="cpu", compute_type="int8")
    say({"ready": True})
    return model


def transcribe(request):
    model = load_model()
    started = time.monotonic()
    # The model knows "zh", not "zh-Hans".
    language = (request.get("language") or "").split("-")[0] or None
    # Without the filter it invents words for silence.
    segments, info = model.transcribe(request["audio"], language=language, vad_filter=True)
    text = "".join(segment.text for segment in segments)
    return {"text": text, "language": info.language, "durationMs": round((time.monotonic() - started) * 1000)}


def serve():
    for line in sys.stdin.buffer:
        try:
            say(transcribe(json.loads(line)))
        except Exception as error:
            say({"error": str(error) or type(error).__name__})


if __name__ == "__main__":
    if sys.argv[1:] != ["--serve"]:
        sys.exit("Usage: transcribe.py --serve")
    serve()
