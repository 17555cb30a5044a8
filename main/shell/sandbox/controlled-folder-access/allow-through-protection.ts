import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { windowsTool } from '../windows/system-tools.ts'

/** Windows' own question for an administrator stays that long. */
const ANSWERED_WITHIN_MS = 5 * 60_000
/** Windows' code for a person who said no. */
const CANCELED = 1223

export type AllowOutcome = 'allowed' | 'canceled' | 'failed'

/** Adds programs to those that Windows' ransomware protection trusts. Windows asks the person first; no other way changes that list. */
export async function addToAllowed(
  programs: readonly string[],
  { environment, run }: { environment: Record<string, string | undefined>; run: RunProgram },
): Promise<AllowOutcome> {
  const powershell = windowsTool('WindowsPowerShell\\v1.0\\powershell.exe', environment)
  const command = `Add-MpPreference -ControlledFolderAccessAllowedApplications ${programs.map(quoted).join(',')}`
  const encoded = Buffer.from(command, 'utf16le').toString('base64')
  const elevated = `-ArgumentList '-NoProfile','-NonInteractive','-EncodedCommand','${encoded}'`
  const script =
    `try { $p = Start-Process ${quoted(powershell)} -Verb RunAs -WindowStyle Hidden -Wait -PassThru ${elevated} } ` +
    `catch { exit ${CANCELED} }; exit $p.ExitCode`
  const { code } = await run(powershell, ['-NoProfile', '-NonInteractive', '-Command', script], { timeoutMs: ANSWERED_WITHIN_MS })
  return code === 0 ? 'allowed' : code === CANCELED ? 'canceled' : 'failed'
}

/** Each of these ends a PowerShell text; doubled, it stands for itself. */
const quoted = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
