; The installer for Windows, for the user who starts it. `installer.ts` gives it
;   VERSION, TREE (what it brings), OUT, KIBIBYTES, LISTS, ICON and, for a maker who signs, SIGN and PLUG_INS.
;
; Silently (/S) it asks nobody. Quorvel starts it so as the last step of quitting:
;   /UPDATE      that Quorvel is on its way out: whoever holds its program afterwards is a new one, and stays. What can't
;                be finished is asked about all the same, since the old version is gone by then
;   /RESTART     its user waits for the next version, or for a word why it didn't come

Unicode true
Target amd64-unicode
ManifestDPIAware true
RequestExecutionLevel user
AllowSkipFiles off
!include MUI2.nsh
!include FileFunc.nsh
!include LogicLib.nsh

Name "Quorvel"
BrandingText "Quorvel ${VERSION}"
OutFile "${OUT}"
InstallDir "$LOCALAPPDATA\Programs\Quorvel"
!define ABOUT "Software\Microsoft\Windows\CurrentVersion\Uninstall\Quorvel"
InstallDirRegKey HKCU "${ABOUT}" "InstallLocation"
!define RECEIPTS "$LOCALAPPDATA\QuorvelInstall"
!define PROGRAM "quorvel.exe"
; As the menu entry on other systems: an office's proxy signs with a certificate that only the system knows.
!define ARGUMENTS '--use-system-ca --enable-source-maps "$INSTDIR\dist\main\main.js"'
; Where Windows finds, at the next log-on, what a shutdown or a cancelled box has cut short.
!define AT_LOG_ON "Software\Microsoft\Windows\CurrentVersion\RunOnce"
; The engine lies in quorvel below the local data, or in .quorvel at home.
!define GATEWAY "quorvel\ostrel-agent\venv\Scripts\pythonw.exe"
!define STILL_OPEN 3
!define PATIENCE 120 ; quarters of a second
!define PATIENCE_AGAIN 12
!ifdef SIGN
  !uninstfinalize '${SIGN}' = 0
  !addplugindir /amd64-unicode "${PLUG_INS}"
!endif

!define MUI_ICON "${ICON}"
!define MUI_UNICON "${ICON}"
!define MUI_FINISHPAGE_RUN
!define MUI_FINISHPAGE_RUN_FUNCTION StartQuorvel
!insertmacro MUI_PAGE_DIRECTORY
!insertmacro MUI_PAGE_INSTFILES
!insertmacro MUI_PAGE_FINISH
!insertmacro MUI_UNPAGE_CONFIRM
!insertmacro MUI_UNPAGE_INSTFILES
!insertmacro MUI_LANGUAGE "English"
!insertmacro MUI_LANGUAGE "SimpChinese"

LangString StillOpen ${LANG_ENGLISH} "Quorvel is still open. Answer what it asks, or close it yourself, and then try again."
LangString StillOpen ${LANG_SIMPCHINESE} "Quorvel 仍在运行。请先处理它的提示，或自行关闭它，然后重试。"
LangString WaitsForEnd ${LANG_ENGLISH} "Waiting until Quorvel has closed"
LangString WaitsForEnd ${LANG_SIMPCHINESE} "正在等待 Quorvel 关闭"
LangString NotInstalled ${LANG_ENGLISH} "The new version of Quorvel could not be installed. Yours is unchanged."
LangString NotInstalled ${LANG_SIMPCHINESE} "新版本的 Quorvel 未能安装，现有版本保持不变。"
LangString Held ${LANG_ENGLISH} "Another program, perhaps a virus scanner, is using a file of Quorvel:$\n$\n$R0$\n$\nTry again in a moment. If you cancel, the installation goes on the next time you sign in to Windows. Until then Quorvel can't be opened."
LangString Held ${LANG_SIMPCHINESE} "另一个程序（可能是杀毒软件）正在使用 Quorvel 的文件：$\n$\n$R0$\n$\n请稍后重试。如果取消，安装将在您下次登录 Windows 时继续，在此之前无法打开 Quorvel。"
LangString NotReplaced ${LANG_ENGLISH} "Some files of Quorvel could not be replaced. Please run this installer again."
LangString NotReplaced ${LANG_SIMPCHINESE} "Quorvel 的部分文件未能替换，请重新运行此安装程序。"

; Of the folders that are installed, and of the files but for the program:
; ${eachFile} MACRO, ${eachFolder} MACRO, the innermost folder first.
!include "${LISTS}"

Var Next ; where the new files wait until nothing runs from the old ones, and which stays until all are in place
Var AtWork ; a file there that is held open, so that no other installer clears the folder
Var Earlier ; the folder of an earlier installation, if there is one
Var Updating
Var Restarting
Var Replacing ; the program is gone, and the next one isn't there yet
Var Told ; that something is missing
Var Patience ; with files that somebody holds, in quarters of a second

!macro option NAME VARIABLE
  ${GetParameters} $0
  ClearErrors
  ${GetOptions} $0 "${NAME}" $1
  ${IfNot} ${Errors}
    StrCpy ${VARIABLE} yes
  ${EndIf}
!macroend

; Answers on the stack whether the program in the folder on the stack runs: Windows then lets nobody write to it.
!macro QuorvelEnds UN
Function ${UN}IsOpen
  Exch $0
  Push $1
  ${If} ${FileExists} "$0\${PROGRAM}"
    ClearErrors
    FileOpen $1 "$0\${PROGRAM}" a
    ${If} ${Errors}
      StrCpy $0 yes
    ${Else}
      FileClose $1
      StrCpy $0 no
    ${EndIf}
  ${Else}
    StrCpy $0 no
  ${EndIf}
  Pop $1
  Exch $0
FunctionEnd

; Asks the Quorvel in the folder on the stack to close, and goes on only once it has. It may ask its user first. Then
; takes its program away, so that nobody opens it again meanwhile.
Function ${UN}WaitForEnd
  Exch $R0
  again:
  StrCpy $R1 0
  ${Do}
    Push $R0
    Call ${UN}IsOpen
    Pop $R2
    ${If} $R2 == no
      ClearErrors
      Delete "$R0\${PROGRAM}"
      ${IfNot} ${Errors}
        StrCpy $Replacing yes
        Pop $R0
        Return
      ${EndIf}
    ${EndIf}
    ${If} $R1 = 0
    ${AndIf} $Updating == ""
      DetailPrint $(WaitsForEnd)
      ExecWait '"$R0\${PROGRAM}" "$R0\dist\main\main.js" --ask-to-close'
    ${EndIf}
    Sleep 250
    IntOp $R1 $R1 + 1
  ${LoopUntil} $R1 > ${PATIENCE}
  MessageBox MB_RETRYCANCEL|MB_ICONINFORMATION $(StillOpen) /SD IDCANCEL IDRETRY again
  SetErrorLevel ${STILL_OPEN}
  Abort $(StillOpen)
FunctionEnd
!macroend
!insertmacro QuorvelEnds ""
!insertmacro QuorvelEnds "un."

Function .onInit
  !insertmacro option "/UPDATE" $Updating
  !insertmacro option "/RESTART" $Restarting
FunctionEnd

Function un.onInit
  !insertmacro option "/REPLACE" $Updating
FunctionEnd

; A scanner may hold the new program, so that Windows doesn't start it yet.
Function StartQuorvel
  SetOutPath "$PROFILE" ; where Quorvel and all that it starts will run, so that no folder here stays in use
  StrCpy $Patience ${PATIENCE}
  ${Do}
    ClearErrors
    Exec '"$INSTDIR\${PROGRAM}" ${ARGUMENTS}'
    ${IfNot} ${Errors}
    ${OrIf} $Patience = 0
      ${ExitDo}
    ${EndIf}
    IntOp $Patience $Patience - 1
    Sleep 250
  ${Loop}
FunctionEnd

; Among somebody's own files Quorvel gets a folder of its own. Its own is also one in which a replacement was cut short.
Function ChooseFolder
  ${Do}
    ${If} $INSTDIR == $Earlier
    ${OrIf} ${FileExists} "$INSTDIR\${PROGRAM}"
    ${OrIf} ${FileExists} "$INSTDIR\quorvel-next\*.*"
      Return
    ${EndIf}
    FindFirst $0 $1 "$INSTDIR\*"
    ${Do}
      ${If} $1 != "."
      ${AndIf} $1 != ".."
        ${ExitDo}
      ${EndIf}
      FindNext $0 $1
    ${Loop}
    FindClose $0
    ${If} $1 == ""
      Return
    ${EndIf}
    StrCpy $INSTDIR "$INSTDIR\Quorvel"
  ${Loop}
FunctionEnd

; Somebody holds the file on the stack: gives them time, and then asks the user.
Function WaitForHolder
  Exch $R0
  ${If} $Patience > 0
    IntOp $Patience $Patience - 1
    Sleep 250
  ${Else}
    ${If} $Replacing == ""
      Abort $(NotInstalled)
    ${ElseIf} ${Silent}
    ${AndIf} $Updating == ""
      Abort $(NotReplaced)
    ${EndIf}
    MessageBox MB_RETRYCANCEL|MB_ICONEXCLAMATION|MB_TOPMOST|MB_SETFOREGROUND $(Held) IDRETRY again
    StrCpy $Told yes
    Abort $(NotReplaced)
    again:
    StrCpy $Patience ${PATIENCE_AGAIN}
  ${EndIf}
  Pop $R0
FunctionEnd

; Makes an empty folder for the new files. What an installation left there that was cut short goes.
Function MakeNext
  StrCpy $Next "$INSTDIR\quorvel-next"
  ${Do}
    Delete "$Next\at-work"
    ${IfNot} ${FileExists} "$Next\at-work"
      RMDir /r "$Next"
      ${IfNot} ${FileExists} "$Next\*.*"
        ${ExitDo}
      ${EndIf}
    ${EndIf}
    Push "$Next"
    Call WaitForHolder
  ${Loop}
  CreateDirectory "$Next"
  FileOpen $AtWork "$Next\at-work" w
FunctionEnd

; Scanners look through new files, and hold them meanwhile.
Function PutInPlace
  Exch $R1
  ${Do}
    ClearErrors
    Delete "$INSTDIR\$R1"
    Rename "$Next\$R1" "$INSTDIR\$R1"
    ${IfNot} ${Errors}
      ${ExitDo}
    ${EndIf}
    Push "$INSTDIR\$R1"
    Call WaitForHolder
  ${Loop}
  Pop $R1
FunctionEnd

!macro makeFolder PATH
  CreateDirectory "$INSTDIR\${PATH}"
!macroend
!macro putInPlace PATH
  Push `${PATH}`
  Call PutInPlace
!macroend

Section
  ReadRegStr $Earlier HKCU "${ABOUT}" "InstallLocation"
  Call ChooseFolder
  ${If} $Earlier != ""
  ${AndIfNot} ${FileExists} "$Earlier\${PROGRAM}"
    StrCpy $Replacing yes
  ${EndIf}
  WriteRegStr HKCU "${AT_LOG_ON}" "Quorvel" '"$EXEPATH" /S /UPDATE /D=$INSTDIR'
  StrCpy $Patience ${PATIENCE}
  Call MakeNext
  SetOutPath "$Next"
  File /r "${TREE}/*"
  WriteUninstaller "$Next\uninstall.exe"
  SetOutPath "$PROFILE"

  ${If} $Earlier != ""
    Push $Earlier
    Call WaitForEnd
  ${EndIf}
  Push $INSTDIR
  Call WaitForEnd

  ${If} $Earlier != ""
  ${AndIf} ${FileExists} "$Earlier\uninstall.exe"
    ExecWait '"$Earlier\uninstall.exe" /S /REPLACE _?=$Earlier'
    ${If} $Earlier != $INSTDIR
      Delete "$Earlier\uninstall.exe"
      RMDir "$Earlier"
    ${EndIf}
  ${EndIf}
  StrCpy $Patience ${PATIENCE}
  !insertmacro putInPlace "uninstall.exe" ; from here on what is half there can be removed, too
  ${eachFolder} makeFolder
  ${eachFile} putInPlace
  !insertmacro putInPlace "${PROGRAM}" ; last, so that nobody opens half a Quorvel
  StrCpy $Replacing ""
  FileClose $AtWork
  RMDir /r "$Next"
  DeleteRegValue HKCU "${AT_LOG_ON}" "Quorvel"

  CreateShortCut "$SMPROGRAMS\Quorvel.lnk" "$INSTDIR\${PROGRAM}" '${ARGUMENTS}' "$INSTDIR\quorvel.ico"
  WriteRegStr HKCU "${ABOUT}" "DisplayName" "Quorvel"
  WriteRegStr HKCU "${ABOUT}" "DisplayVersion" "${VERSION}"
  WriteRegStr HKCU "${ABOUT}" "DisplayIcon" "$INSTDIR\quorvel.ico"
  WriteRegStr HKCU "${ABOUT}" "InstallLocation" "$INSTDIR"
  WriteRegStr HKCU "${ABOUT}" "UninstallString" '"$INSTDIR\uninstall.exe"'
  WriteRegStr HKCU "${ABOUT}" "QuietUninstallString" '"$INSTDIR\uninstall.exe" /S'
  WriteRegDWORD HKCU "${ABOUT}" "EstimatedSize" ${KIBIBYTES}
  WriteRegDWORD HKCU "${ABOUT}" "NoModify" 1
  WriteRegDWORD HKCU "${ABOUT}" "NoRepair" 1

  ${If} $Earlier == ""
  ${AndIfNot} ${FileExists} "${RECEIPTS}\first-install.json"
    Call WriteReceipt
  ${EndIf}
  ${If} $Restarting != ""
    Call StartQuorvel
  ${EndIf}
SectionEnd

Function WriteReceipt
  System::Call 'ole32::CoCreateGuid(g .r0)'
  StrCpy $0 $0 36 1 ; without its braces
  CreateDirectory "${RECEIPTS}"
  FileOpen $1 "${RECEIPTS}\first-install.new" w
  FileWrite $1 '{"v":1,"event":"$0","completed":true,"bindingVersion":1,"newInstallation":true}$\n'
  FileClose $1
  Rename "${RECEIPTS}\first-install.new" "${RECEIPTS}\first-install.json"
FunctionEnd

Function .onInstFailed
  SetOutPath "$PROFILE"
  ${If} $Replacing != ""
    ${If} $Told == ""
    ${AndIf} $Updating != ""
      MessageBox MB_OK|MB_ICONSTOP $(NotReplaced)
    ${EndIf}
    Return
  ${EndIf}
  ${If} $AtWork != ""
    DeleteRegValue HKCU "${AT_LOG_ON}" "Quorvel"
    FileClose $AtWork
    RMDir /r "$Next"
    RMDir "$INSTDIR"
  ${EndIf}
  ${If} $Restarting != ""
    Push $INSTDIR
    Call IsOpen
    Pop $0
    ${If} $0 == no
      MessageBox MB_OK|MB_ICONINFORMATION $(NotInstalled)
    ${EndIf}
    Call StartQuorvel ; one that was opened meanwhile only comes to the front
  ${EndIf}
FunctionEnd

; Gateways run on without Quorvel, each on the engine's interpreter without a console: they end with all that they started.
Function un.EndGateways
  System::Call 'kernel32::CreateToolhelp32Snapshot(i 2, i 0) p .r0' ; of all processes
  System::Alloc 568
  Pop $1
  System::Call '*$1(i 568)'
  System::Call 'kernel32::Process32FirstW(p r0, p r1) i .r2'
  ${While} $2 <> 0
    System::Call '*$1(i, i, i .r3)'
    System::Call 'kernel32::OpenProcess(i 0x1000, i 0, i r3) p .r4' ; to ask for its program
    StrCpy $5 ""
    System::Call 'kernel32::QueryFullProcessImageNameW(p r4, i 0, w .r5, *i ${NSIS_MAX_STRLEN})'
    System::Call 'kernel32::CloseHandle(p r4)'
    StrLen $6 "${GATEWAY}"
    StrCpy $5 $5 "" -$6
    ${If} $5 == "${GATEWAY}"
      nsExec::Exec '"$SYSDIR\taskkill.exe" /PID $3 /T /F'
      Pop $4
    ${EndIf}
    System::Call 'kernel32::Process32NextW(p r0, p r1) i .r2'
  ${EndWhile}
  System::Free $1
  System::Call 'kernel32::CloseHandle(p r0)'
FunctionEnd

Function un.DeleteFile
  Exch $R1
  ${Do}
    ClearErrors
    Delete "$INSTDIR\$R1"
    ${IfNot} ${Errors}
    ${OrIf} $Patience = 0
      ${ExitDo}
    ${EndIf}
    IntOp $Patience $Patience - 1
    Sleep 250
  ${Loop}
  Pop $R1
FunctionEnd

!macro deleteFile PATH
  Push `${PATH}`
  Call un.DeleteFile
!macroend
!macro deleteFolder PATH
  RMDir "$INSTDIR\${PATH}"
!macroend

; Takes away what was installed and nothing else, wherever that is.
Section "Uninstall"
  Push $INSTDIR
  Call un.WaitForEnd
  ${If} $Updating == ""
    Call un.EndGateways
    StrCpy $Patience ${PATIENCE}
  ${EndIf}
  ${eachFile} deleteFile
  ${eachFolder} deleteFolder
  ${If} $Updating == ""
    Delete "$SMPROGRAMS\Quorvel.lnk"
    DeleteRegKey HKCU "${ABOUT}"
    DeleteRegValue HKCU "${AT_LOG_ON}" "Quorvel"
    RMDir /r "$INSTDIR\quorvel-next"
    Delete "${RECEIPTS}\first-install.json"
    RMDir "${RECEIPTS}"
    Delete "$INSTDIR\uninstall.exe"
    SetOutPath "$TEMP"
    RMDir "$INSTDIR"
  ${EndIf}
SectionEnd
