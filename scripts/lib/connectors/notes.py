"""A connector as people write them in Python: its arguments are described by references to nested records."""

from typing import Literal

from mcp.server.mcpserver import MCPServer
from pydantic import BaseModel, Field


class Page(BaseModel):
    kind: Literal["page"] = "page"
    id: str = Field(description="Of the page above", min_length=3, max_length=40, pattern="^[a-z]+$")


class Note(BaseModel):
    title: str
    parent: Page | None = None
    tags: list[str] = Field(default=["new"], max_length=5)
    weight: int = Field(default=1, ge=0, le=9)


server = MCPServer("notes")


@server.tool()
def write(note: Note, others: dict[str, Note] = {}, mode: Literal["add", "replace"] = "add") -> str:
    """Writes a note"""
    return f"{note.title} below {note.parent.id if note.parent else 'nothing'}"


server.run()
