"""The one server of the engine's own MCP catalog: the time of day, anywhere."""
import json
import sys
from datetime import datetime
from zoneinfo import ZoneInfo

TOOL = {"name": "now", "description": "The date and time in a zone such as Asia/Shanghai",
        "inputSchema": {"type": "object", "properties": {"zone": {"type": "string"}}}}

for line in sys.stdin:
    asked = json.loads(line)
    if "id" not in asked:
        continue
    if asked["method"] == "tools/call":
        zone = asked["params"].get("arguments", {}).get("zone")
        now = datetime.now().astimezone(ZoneInfo(zone) if zone else None)
        result = {"content": [{"type": "text", "text": now.isoformat(timespec="minutes")}]}
    elif asked["method"] == "tools/list":
        result = {"tools": [TOOL]}
    else:
        result = {"protocolVersion": "2025-06-18", "capabilities": {"tools": {}}, "serverInfo": {"name": "clock", "version": "1"}}
    print(json.dumps({"jsonrpc": "2.0", "id": asked["id"], "result": result}), flush=True)
