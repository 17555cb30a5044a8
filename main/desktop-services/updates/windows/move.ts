import { rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { startDetached } from '../start-detached.ts'
import { takeLog } from '../take-log.ts'
import { BRIDGE_LOG_NAME, MOVE_FAILED_NAME, MOVE_SCRIPT_NAME } from './settings.ts'

/** Three days, in which a failed switch isn't offered again. */
const BACKOFF_MS = 259_200_000

/** When the last switch failed, while that still prevents another attempt. A clock that was set back doesn't prolong this. */
export function recentMoveFailure(userDataDir: string, now = Date.now()): Date | undefined {
  const marker = path.join(userDataDir, MOVE_FAILED_NAME)
  const failedAt = statSync(marker, { throwIfNoEntry: false })?.mtime
  if (!failedAt) return undefined
  if (Math.abs(now - failedAt.getTime()) <= BACKOFF_MS) return failedAt
  rmSync(marker, { force: true })
  return undefined
}

/** Logs the result of the last switch once. The copy that runs next does this: the new one after a success, the old one after a failure. */
export function reportMoveToVelopack(userDataDir: string, logger: Pick<Logger, 'info'>): void {
  try {
    const text = takeLog(path.join(userDataDir, BRIDGE_LOG_NAME))
    rmSync(path.join(userDataDir, MOVE_SCRIPT_NAME), { force: true })
    if (text) logger.info(`Move to Velopack:\n${text}`)
  } catch {
    // There was no switch.
  }
}

type Move = {
  version: string
  /** The package and the updater extracted from it, each with its SHA-256. */
  package: string
  packageHash: string
  updater: string
  updaterHash: string
  /** The folder of the new installation, and the program running now. */
  root: string
  executable: string
  uninstaller: string
}

/**
 * Starts a script that switches the installation after the app has quit. The paths are passed as values, never as part of the script's
 * text.
 */
export async function startMove(move: Move, { userDataDir, pid = process.pid }: { userDataDir: string; pid?: number }): Promise<void> {
  const script = path.join(userDataDir, MOVE_SCRIPT_NAME)
  writeFileSync(script, `\uFEFF${MOVE_SCRIPT.replaceAll('\n', '\r\n')}`)
  const [log, failed] = [path.join(userDataDir, BRIDGE_LOG_NAME), path.join(userDataDir, MOVE_FAILED_NAME)]
  await startDetached({
    program: 'powershell.exe',
    args: ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script],
    cwd: userDataDir,
    env: { ...process.env, PSModulePath: undefined, TESSELWICK_MOVE: JSON.stringify({ ...move, log, failed, pid }) },
  })
}

/** Not yet tested on Windows. Removes the old installation only once the new one is in place and has responded. */
const MOVE_SCRIPT = `$ErrorActionPreference = 'Stop'
$move = $env:TESSELWICK_MOVE | ConvertFrom-Json
function Say($text) { Add-Content -LiteralPath $move.log -Encoding UTF8 -Value "$(Get-Date -Format o) $text" }
function Check($file, $hash) {
  if ((Get-FileHash -LiteralPath $file -Algorithm SHA256).Hash -ne $hash) { throw "$file is not what was checked" }
}
$current = Join-Path $move.root 'current'
$name = Split-Path -Leaf $move.executable
$made = $false
try {
  Say "moving to $($move.version), waiting for pid $($move.pid) to exit"
  Wait-Process -Id $move.pid -ErrorAction SilentlyContinue
  if (Test-Path -LiteralPath $move.root) { throw "$($move.root) is there already" }
  $made = $true
  $packages = New-Item -ItemType Directory -Path (Join-Path $move.root 'packages')
  $unpacked = New-Item -ItemType Directory -Path (Join-Path $move.root 'unpacked')
  $package = Join-Path $packages (Split-Path -Leaf $move.package)
  Copy-Item -LiteralPath $move.package -Destination $package
  Check $package $move.packageHash
  $updater = Join-Path $move.root 'Update.exe'
  Copy-Item -LiteralPath $move.updater -Destination $updater
  Check $updater $move.updaterHash
  & (Join-Path $env:SystemRoot 'System32\\tar.exe') -xf $package -C $unpacked
  if ($LASTEXITCODE -ne 0) { throw "tar ended with $LASTEXITCODE" }
  Move-Item -LiteralPath (Join-Path $unpacked 'lib\\app') -Destination $current
  Get-ChildItem -LiteralPath $unpacked -Filter *.nuspec | Select-Object -First 1 | Copy-Item -Destination (Join-Path $current 'sq.version')
  Remove-Item -LiteralPath $unpacked -Recurse -Force
  $hook = Start-Process (Join-Path $current $name) -ArgumentList '--veloapp-install', $move.version -PassThru
  if (-not $hook.WaitForExit(30000)) { throw 'the new app does not answer' }
  if ($hook.ExitCode -ne 0) { throw "the new app ended with $($hook.ExitCode)" }
} catch {
  Say "failed: $_"
  Set-Content -LiteralPath $move.failed -Value ''
  if ($made) { Remove-Item -LiteralPath $move.root -Recurse -Force -ErrorAction SilentlyContinue }
  Start-Process $move.executable
  exit 1
}
Say 'the new install stands'
try { Start-Process $move.uninstaller -ArgumentList '/S' -Wait } catch { Say "the old install is still there: $_" }
Start-Process (Join-Path $current $name)
`
