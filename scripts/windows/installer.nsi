; The installer for Windows, for the user who starts it. `installer.ts` gives it
;   VERSION, TREE (what it brings), OUT, KIBIBYTES, LISTS, ICON and, for a maker who signs, SIGN.
;
; Silently (/S) it asks nobody. Quorvel starts it so as the last step of quitting:
;   /UPDATE      that Quorvel is on its way out: whoever holds its program afterwards is a new one, and stays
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
!define STILL_OPEN 3
!define PATIENCE 120 ; quarters of a second
!ifdef SIGN
  !uninstfinalize '${SIGN}' = 0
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
LangString NotReplaced ${LANG_ENGLISH} "Some files of Quorvel could not be replaced. Please run this installer again."
LangString NotReplaced ${LANG_SIMPCHINESE} "Quorvel 的部分文件未能替换，请重新运行此安装程序。"

; Of the files and folders that are installed: ${eachFile} MACRO, ${eachFolder} MACRO, the innermost folder first.
!include "${LISTS}"

Var Next ; where the new files wait until nothing runs from the old ones
Var Earlier ; the folder of an earlier installation, if there is one
Var Updating
Var Restarting
Var Replacing ; some files are the old ones, some the new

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

; Asks the Quorvel in the folder on the stack to close, and goes on only once it has. It may ask its user first.
Function ${UN}WaitForEnd
  Exch $R0
  again:
  StrCpy $R1 0
  ${Do}
    Push $R0
    Call ${UN}IsOpen
    Pop $R2
    ${If} $R2 == no
      Pop $R0
      Return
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

Function StartQuorvel
  SetOutPath "$PROFILE" ; where Quorvel and all that it starts will run, so that no folder here stays in use
  Exec '"$INSTDIR\${PROGRAM}" ${ARGUMENTS}'
FunctionEnd

; Among somebody's own files Quorvel gets a folder of its own.
Function ChooseFolder
  ${Do}
    ${If} ${FileExists} "$INSTDIR\${PROGRAM}"
      Return
    ${EndIf}
    FindFirst $0 $1 "$INSTDIR\*"
    ${Do}
      ${If} $1 != "."
      ${AndIf} $1 != ".."
      ${AndIf} $1 != "quorvel-next"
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

!macro makeFolder PATH
  CreateDirectory "$INSTDIR\${PATH}"
!macroend
!macro putInPlace PATH
  Delete "$INSTDIR\${PATH}"
  Rename "$Next\${PATH}" "$INSTDIR\${PATH}"
!macroend
!macro deleteFile PATH
  Delete "$INSTDIR\${PATH}"
!macroend
!macro deleteFolder PATH
  RMDir "$INSTDIR\${PATH}"
!macroend

Section
  Call ChooseFolder
  StrCpy $Next "$INSTDIR\quorvel-next"
  RMDir /r "$Next" ; of an installation that was cut short
  SetOutPath "$Next"
  File /r "${TREE}/*"

  ReadRegStr $Earlier HKCU "${ABOUT}" "InstallLocation"
  Push $Earlier
  Call WaitForEnd
  Push $INSTDIR
  Call WaitForEnd

  StrCpy $Replacing yes
  SetOutPath "$PROFILE"
  ${If} ${FileExists} "$Earlier\uninstall.exe"
    ExecWait '"$Earlier\uninstall.exe" /S /REPLACE _?=$Earlier'
    Delete "$Earlier\uninstall.exe"
    RMDir "$Earlier"
  ${EndIf}
  ${eachFolder} makeFolder
  ClearErrors
  ${eachFile} putInPlace
  ${If} ${Errors}
    Abort $(NotReplaced)
  ${EndIf}
  StrCpy $Replacing ""
  RMDir /r "$Next"
  WriteUninstaller "$INSTDIR\uninstall.exe"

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
  RMDir /r "$Next"
  RMDir "$INSTDIR"
  ${If} $Replacing != ""
    ${If} $Restarting != ""
    ${OrIfNot} ${Silent}
      MessageBox MB_OK|MB_ICONSTOP $(NotReplaced)
    ${EndIf}
  ${ElseIf} $Restarting != ""
    Push $INSTDIR
    Call IsOpen
    Pop $0
    ${If} $0 == no
      MessageBox MB_OK|MB_ICONINFORMATION $(NotInstalled)
      Call StartQuorvel
    ${EndIf}
  ${EndIf}
FunctionEnd

; Takes away what was installed and nothing else, wherever that is.
Section "Uninstall"
  Push $INSTDIR
  Call un.WaitForEnd
  ${eachFile} deleteFile
  ${eachFolder} deleteFolder
  ${If} $Updating == ""
    Delete "$SMPROGRAMS\Quorvel.lnk"
    DeleteRegKey HKCU "${ABOUT}"
    Delete "${RECEIPTS}\first-install.json"
    RMDir "${RECEIPTS}"
    Delete "$INSTDIR\uninstall.exe"
    SetOutPath "$TEMP"
    RMDir "$INSTDIR"
  ${EndIf}
SectionEnd
