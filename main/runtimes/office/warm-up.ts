import path from 'node:path'
import { removeWhole } from '../build-once.ts'
import { runHeld } from './held-run.ts'
import { profileKeepsSettings, profileUrl, writeProfileTemplate } from './profile.ts'

/** Its first start is slow on a slow disk, and a virus scanner may look at each of its thousands of files. */
const WARM_UP_TIMEOUT_MS = 5 * 60_000
const SHOWN_OUTPUT = 2000

export type WarmUp = { soffice: string; template: string; staging: string }

/**
 * Starts a new build once, which proves that it runs on this computer, and leaves behind the profile that all its runs
 * copy. Rejects with LibreOffice's own words where it does not start.
 */
export async function warmUp({ soffice, staging, template }: WarmUp): Promise<void> {
  await writeProfileTemplate(template)
  const args = [`-env:UserInstallation=${profileUrl(template)}`, '--headless', '--norestore', '--nologo', '--terminate_after_init']
  const { exitCode, output } = await runHeld({ program: soffice, args, folder: staging, timeoutMs: WARM_UP_TIMEOUT_MS })
  if (exitCode !== 0) throw new Error(`LibreOffice did not start (exit ${exitCode}): ${output.trim().slice(0, SHOWN_OUTPUT)}`)
  if (!profileKeepsSettings(template)) await writeProfileTemplate(template)
  await removeWhole(path.join(template, 'user', 'temp'))
}
