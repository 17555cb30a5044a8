import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { z } from 'zod'

/** By the ending that the person chooses. The first, with all that the page shows in one file, serves any other. */
const SAVE_FORMATS: Record<string, (guest: Guest) => Promise<string>> = {
  mhtml: (guest) => guest.savePage(),
  html: sourceOf,
  htm: sourceOf,
}
const LONGEST_NAME = 100

/** Asks the person where, and writes the page there. A failure is logged alone. */
export async function savePageAs(guest: Guest, { logger, system }: { logger: Logger; system: Pick<System, 'chooseSavePath'> }) {
  try {
    const file = unwrap(await system.chooseSavePath({ extensions: Object.keys(SAVE_FORMATS), fileName: saveName(guest.state()) }))
    if (file === undefined) return
    const format = SAVE_FORMATS[path.extname(file).slice(1).toLowerCase()] ?? SAVE_FORMATS.mhtml!
    await writeFile(file, await format(guest))
  } catch (error) {
    logger.warn('savePage failed', error)
  }
}

/** What every system takes as a file's name. */
export function saveName({ address, title }: { address: string; title: string }): string {
  const plain = (text: string) =>
    text
      .replace(/[\p{Cc}\\/:*?"<>|]+/gu, ' ')
      .replace(/\s+/g, ' ')
      .replace(/^[. ]+/, '')
      .slice(0, LONGEST_NAME)
      .replace(/[. ]+$/, '')
  return `${plain(title) || plain(URL.parse(address)?.hostname ?? '') || 'Page'}.mhtml`
}

const TreeSchema = z.object({ frameTree: z.object({ frame: z.object({ id: z.string(), url: z.string() }) }) })
const ContentSchema = z.object({ content: z.string(), base64Encoded: z.boolean() })

/** As the server sent it. */
async function sourceOf(guest: Guest): Promise<string> {
  const { frame } = TreeSchema.parse(await guest.command('Page.getFrameTree')).frameTree
  const answer = await guest.command('Page.getResourceContent', { frameId: frame.id, url: frame.url })
  const { base64Encoded, content } = ContentSchema.parse(answer)
  return base64Encoded ? Buffer.from(content, 'base64').toString() : content
}
