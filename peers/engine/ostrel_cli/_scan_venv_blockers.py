"""Names processes that would keep an update from replacing the Python environment. Here there are never any."""
import json

if __name__ == "__main__":
    print(json.dumps({"ok": True, "blocked": False, "processes": []}, separators=(",", ":")))
