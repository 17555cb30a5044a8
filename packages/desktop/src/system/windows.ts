import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import type { RunOptions, RunOutcome } from '@tesselwick/shared/program-runner.ts'
import type { Notification } from '../types/system.ts'
import { failed, PERSON_MS, TOOL_MS, type Choice, type PlatformServices, type PlatformSystem } from './platform.ts'

/** A script gets its input in this variable, as JSON, so that no foreign text becomes part of the script. */
const GIVEN = 'TESSELWICK_GIVEN'
const BEGIN = `$ErrorActionPreference = 'Stop'
$given = $env:${GIVEN} | ConvertFrom-Json
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
function Answer($value) { [Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes((ConvertTo-Json -Compress -InputObject $value))) }
`
/** The dialog belongs to a window that stays in front. A dialog of a program without windows would open behind all others. */
const CHOOSE = `$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
$dialog = New-Object $given.dialog
foreach ($option in $given.options.PSObject.Properties) { $dialog.($option.Name) = $option.Value }
$chosen = @()
if ($dialog.ShowDialog($owner) -eq 'OK') { $chosen = if ($given.dialog -like '*Folder*') { @($dialog.SelectedPath) } else { @($dialog.FileNames) } }
Answer @($chosen)`
const NOTIFY = `$icon = New-Object Windows.Forms.NotifyIcon -Property @{ Icon = [Drawing.SystemIcons]::Application; Text = $given.app; Visible = $true }
$script:answer = 'closed'
$icon.add_BalloonTipClicked({ $script:answer = 'clicked'; [Windows.Forms.Application]::Exit() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
$icon.ShowBalloonTip(10000, $given.title, $given.body, $given.kind)
[Windows.Forms.Application]::Run()
$icon.Dispose()
Answer $script:answer`
const OPEN = `if ($given.app) { [void][Diagnostics.Process]::Start($given.app, [char]34 + $given.what + [char]34) }
else { [void][Diagnostics.Process]::Start($given.what) }`
const REVEAL = `[void][Diagnostics.Process]::Start('explorer.exe', '/select,' + [char]34 + $given.path + [char]34)`
const COPY_FILES = `Set-Clipboard -LiteralPath $given.paths`
const POINTER = `$place = [Windows.Forms.Cursor]::Position
Answer @($place.X, $place.Y)`
const IDLE = `Add-Type -Namespace Tesselwick -Name LastInput -MemberDefinition '
[StructLayout(LayoutKind.Sequential)] public struct Info { public uint size; public uint time; }
[DllImport("user32.dll")] public static extern bool GetLastInputInfo(ref Info info);
public static uint Idle() {
  var info = new Info(); info.size = 8;
  GetLastInputInfo(ref info);
  return unchecked((uint)Environment.TickCount - info.time);
}'
Answer ([Tesselwick.LastInput]::Idle())`

/** If a notification can't be shown, that fails within this time. */
const SHOWN_WITHIN_MS = 1500

export function createWindowsSystem({ run, appName, environment }: PlatformServices): PlatformSystem {
  const script = (text: string, given: object = {}, options?: Partial<RunOptions>) =>
    run('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-Command', BEGIN + text], {
      timeoutMs: TOOL_MS,
      env: { ...environment, [GIVEN]: JSON.stringify(given) },
      ...options,
    })
  const act = async (what: string, text: string, given: object, options?: Partial<RunOptions>): Promise<Result<void>> => {
    const outcome = await script(text, given, options)
    return outcome.code === 0 ? ok() : failed(what, outcome)
  }

  async function notify({ title, body, urgent, onClick }: Notification) {
    const ending = new AbortController()
    const given = { app: appName.slice(0, 63), title, body: body || ' ', kind: urgent ? 'Warning' : 'None' }
    const shown = script(NOTIFY, given, { timeoutMs: PERSON_MS, signal: ending.signal })
    void shown.then((outcome) => answerOf(outcome) === 'clicked' && onClick?.())
    const early = await withinTimeout(shown, SHOWN_WITHIN_MS)
    if (early && early.code !== 0) return failed('The notification couldn’t be shown', early)
    return ok({ withdraw: () => ending.abort() })
  }

  return {
    async choose(choice) {
      const outcome = await script(CHOOSE, dialogOf(choice), { timeoutMs: PERSON_MS })
      return outcome.code === 0 ? ok((answerOf(outcome) as string[] | undefined) ?? []) : failed('The dialog couldn’t be shown', outcome)
    },
    notify,
    open(what) {
      const given = 'address' in what ? { what: what.address } : { what: what.path, app: what.app }
      return act('This couldn’t be opened', OPEN, given, { isPersons: true })
    },
    reveal: (file) => act('The folder couldn’t be shown', REVEAL, { path: file }, { isPersons: true }),
    copyFiles: (paths) => act('The files couldn’t be copied', COPY_FILES, { paths }),
    async pointer() {
      const [x, y] = (answerOf(await script(POINTER)) as number[] | undefined) ?? []
      return x === undefined || y === undefined ? undefined : { x, y }
    },
    async idleSeconds() {
      const milliseconds = answerOf(await script(IDLE))
      return typeof milliseconds === 'number' ? milliseconds / 1000 : undefined
    },
  }
}

/** Scripts print their answer as JSON in base64, since the console's own encoding loses characters. */
function answerOf({ code, stdout }: RunOutcome): unknown {
  return code === 0 && stdout.trim() ? JSON.parse(Buffer.from(stdout.trim(), 'base64').toString('utf8')) : undefined
}

function dialogOf({ kind, title, startingAt, extensions, fileName }: Choice) {
  if (kind === 'folder')
    return { dialog: 'System.Windows.Forms.FolderBrowserDialog', options: { Description: title ?? '', SelectedPath: startingAt ?? '' } }
  const patterns = extensions?.map((one) => `*.${one}`).join(';')
  return {
    dialog: `System.Windows.Forms.${kind === 'save' ? 'SaveFileDialog' : 'OpenFileDialog'}`,
    options: {
      Title: title ?? '',
      InitialDirectory: startingAt ?? '',
      Filter: patterns ? `${patterns}|${patterns}` : '',
      ...(kind === 'save' ? { FileName: path.win32.basename(fileName ?? '') } : { Multiselect: kind === 'files' }),
    },
  }
}
