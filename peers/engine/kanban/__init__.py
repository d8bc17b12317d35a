"""Task boards, and the workers that take their tasks."""
