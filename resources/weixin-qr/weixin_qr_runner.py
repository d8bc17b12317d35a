"""Signs in to Weixin with the engine's own module, and prints each step as a line of JSON. Argument: the engine's home."""
import json
import sys
from pathlib import Path

try:
    from messaging.weixin import sign_in

    for step in sign_in(Path(sys.argv[1])):
        print(json.dumps(step), flush=True)
except Exception as error:  # whatever it is, the dialog says it
    print(json.dumps({"status": "failed", "reason": str(error)}), flush=True)
    sys.exit(1)
