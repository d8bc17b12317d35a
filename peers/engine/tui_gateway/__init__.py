"""What the application asks over the WebSocket, and what it is told."""
