import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { CdpCommandTimeoutError } from '../commands/command-timeout.ts'
import type { CommandOverride } from '../commands/send-command.ts'

/** Laying out a long page for paper takes a while. */
const PRINTED_WITHIN_MS = 20_000

/** Prints the current page to PDF. The browser can't print pages inside a window, so a hidden copy is printed. */
export const handlePrintToPDF: CommandOverride = async ({ drawing, entry, logger, params }) => {
  const guest = entry.guestContents
  if (!guest) throw new Error('webContents unavailable')
  if (!drawing) throw new Error('This browser prints no pages')
  entry.capturesRunning += 1
  try {
    const saved = await withinTimeout(guest.savePage(), PRINTED_WITHIN_MS, notSaved)
    const pdf = await drawing.withWindow(async (window) => {
      await window.loadSaved(saved, PRINTED_WITHIN_MS)
      return window.pdf({
        isLandscape: params['landscape'] === true,
        withoutBackgrounds: params['printBackground'] === false,
        withinMs: PRINTED_WITHIN_MS,
      })
    })
    return { data: Buffer.from(pdf).toString('base64') }
  } catch (error) {
    logger.error(`printToPDF error targetId=${entry.targetId}`, error)
    throw error
  } finally {
    entry.capturesRunning -= 1
  }
}

const notSaved = () =>
  new CdpCommandTimeoutError(
    'Page.printToPDF',
    `The page did not answer within ${PRINTED_WITHIN_MS / 1000}s; it may be unresponsive or still loading.`,
  )
