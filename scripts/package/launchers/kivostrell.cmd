@echo off
rem Starts the installed version of KivoStrell. Updates never replace this file.
setlocal
for /f "usebackq" %%v in ("%~dp0current") do set "KIVOSTRELL_PROGRAM=%~dp0versions\%%v"
rem If its files are gone or incomplete, start another version.
if not exist "%KIVOSTRELL_PROGRAM%\bin\node.exe" for /d %%d in ("%~dp0versions\*") do if exist "%%d\bin\node.exe" set "KIVOSTRELL_PROGRAM=%%d"
"%KIVOSTRELL_PROGRAM%\start.cmd" %*
