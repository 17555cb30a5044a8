import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { downloadsFolder } from '@tesselwick/desktop/system/downloads-folder.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import type { DownloadEnd } from '../../../src/shared/browser/downloads.ts'
import { availableFilename } from '../../base/files/available-filename.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { saveForPerson } from '../../permissions/places/persons-place.ts'

/**
 * By the file ending that the person chooses. The first format, which stores the complete page in one file, is used for any other ending.
 */
const SAVE_FORMATS: Record<string, (guest: Guest) => Promise<string>> = {
  mhtml: (guest) => guest.savePage(),
  html: sourceOf,
  htm: sourceOf,
}
const LONGEST_NAME = 100

type Saving = {
  logger: Logger
  system: Pick<System, 'chooseSavePath'>
  /** Reports a page that couldn't be saved, or where a page went if the system had no dialog to ask the person with. */
  tell: (end: DownloadEnd) => void
  folder?: () => Promise<string>
}

export async function savePageAs(guest: Guest, { folder = downloadsFolder, logger, system, tell }: Saving): Promise<void> {
  let fileName = saveName(guest.state())
  try {
    const chosen = await system.chooseSavePath({ extensions: Object.keys(SAVE_FORMATS), fileName })
    if (!chosen.ok) {
      logger.warn('The person can’t be asked where a page goes, so it goes to their downloads', chosen.error)
      return tell({ filename: fileName, path: await saveIn(await folder(), fileName, guest) })
    }
    const file = chosen.value
    if (file === undefined) return
    fileName = path.basename(file)
    const format = SAVE_FORMATS[path.extname(file).slice(1).toLowerCase()] ?? SAVE_FORMATS.mhtml!
    await saveForPerson(file, await format(guest))
  } catch (error) {
    logger.warn('savePage failed', error)
    tell({ filename: fileName })
  }
}

/** Saves the page under an unused name. */
async function saveIn(folder: string, fileName: string, guest: Guest): Promise<string> {
  const page = await guest.savePage()
  await mkdir(folder, { recursive: true })
  const file = path.join(folder, await availableFilename(folder, fileName))
  try {
    await saveForPerson(file, page)
    return file
  } catch (error) {
    await rm(file, { force: true })
    throw error
  }
}

/** A file name that every system accepts. */
export function saveName({ address, title }: { address: string; title: string }): string {
  const plain = (text: string) => {
    const words = text
      .replace(/[\p{Cc}\\/:*?"<>|]+/gu, ' ')
      .replace(/\s+/g, ' ')
      .replace(/^[. ]+/, '')
    return startOfText(words, LONGEST_NAME).replace(/[. ]+$/, '')
  }
  return fittingName(plain(title) || plain(URL.parse(address)?.hostname ?? '') || 'Page', (fitting) => `${fitting}.mhtml`)
}

const TreeSchema = z.object({
  frameTree: z.object({ frame: z.object({ id: z.string(), mimeType: z.string().optional(), url: z.string() }) }),
})
const ContentSchema = z.object({ content: z.string(), base64Encoded: z.boolean() })

const mainFrameOf = async (guest: Guest) => TreeSchema.parse(await guest.command('Page.getFrameTree')).frameTree.frame

/** A page that doesn't answer counts as none. Saving it then reports what is wrong. */
export const showsPdf = (guest: Guest): Promise<boolean> =>
  mainFrameOf(guest).then(
    ({ mimeType }) => mimeType === 'application/pdf',
    () => false,
  )

/** The page's source as the server sent it. */
async function sourceOf(guest: Guest): Promise<string> {
  const frame = await mainFrameOf(guest)
  const answer = await guest.command('Page.getResourceContent', { frameId: frame.id, url: frame.url })
  const { base64Encoded, content } = ContentSchema.parse(answer)
  return base64Encoded ? Buffer.from(content, 'base64').toString() : content
}
