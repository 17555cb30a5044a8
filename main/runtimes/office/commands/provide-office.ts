import { ensureOffice } from '../ensure-office.ts'
import type { NoOffice, OfficeInstall } from '../office-install.ts'
import { linkSoffice } from '../path-wrapper.ts'
import { currentShellOutputSink } from '../../../shell/output/current-sink.ts'

/**
 * The LibreOffice for a command of the shell, installed now where there is none. Whoever watches the command sees how that
 * goes, and `onProgress` gets the same lines.
 */
export async function provideOffice(onProgress: (line: string) => void = () => {}): Promise<OfficeInstall | NoOffice> {
  const sink = currentShellOutputSink()
  const office = await ensureOffice((line) => {
    onProgress(line)
    // Nobody waits for it: what cannot be shown changes nothing.
    void Promise.resolve(sink?.(`${line}\n`)).catch(() => {})
  })
  if (!('reason' in office)) {
    try {
      linkSoffice(office)
    } catch {
      // Only scripts that start it by name go without.
    }
  }
  return office
}
