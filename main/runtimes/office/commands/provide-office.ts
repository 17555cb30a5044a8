import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { ensureOffice } from '../ensure-office.ts'
import type { NoOffice, OfficeInstall } from '../office-install.ts'
import { linkSoffice } from '../path-wrapper.ts'
import { currentShellOutputSink } from '../../../shell/output/current-sink.ts'

/**
 * The LibreOffice for a shell command. If there is none, it is installed now. Progress is shown to whoever watches the command, and also
 * passed to `onProgress`. An abort ends only this wait.
 */
export async function provideOffice(
  signal: AbortSignal | undefined,
  onProgress: (line: string) => void = () => {},
): Promise<OfficeInstall | NoOffice> {
  const sink = currentShellOutputSink()
  const ensured = ensureOffice((line) => {
    onProgress(line)
    // Not awaited: it doesn't matter if a line can't be shown.
    void Promise.resolve(sink?.(`${line}\n`)).catch(() => {})
  })
  const office = await untilAborted(ensured, signal, () => ({ reason: 'the command was stopped' }))
  if (!('reason' in office)) {
    try {
      linkSoffice(office)
    } catch {
      // Only scripts that start LibreOffice by name have to do without it.
    }
  }
  return office
}
