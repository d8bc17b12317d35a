# The stand-in engine runs on Linux. In the trial of the Windows package `powershell.exe` is a stand-in as well, and has
# install.sh do the work; whatever runs this file is no trial.
[Console]::Error.WriteLine('Error: This package holds a stand-in for the engine, which can only be installed in the trial of the package. Its maker has to pack a real engine: npm run package -- --windows --engine FOLDER')
exit 1
