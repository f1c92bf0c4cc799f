# /// script
# requires-python = ">=3.10"
# dependencies = ["markitdown[docx,pdf,pptx,xls,xlsx]>=0.1,<0.2"]
# ///
"""Converts a document to Markdown."""

from markitdown.__main__ import main

main()
