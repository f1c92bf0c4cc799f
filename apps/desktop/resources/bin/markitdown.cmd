@echo off
"%VELTO_UV%" run --python 3.12 "%VELTO_SCRIPTS%\markitdown_cli.py" %*
if %errorlevel%==9009 echo markitdown needs uv: https://docs.astral.sh/uv/getting-started/installation/ 1>&2
exit /b %errorlevel%
