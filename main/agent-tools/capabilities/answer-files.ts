import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { AnswerFile, AnswerFiles, Layout } from '../../shell/contracts.ts'
import { shellFs } from '../../shell/file-system/shell-fs.ts'
import { sanitizeFilename } from '../../uploads/file-names.ts'
import type { CallingShell } from './readable-file.ts'

type Saving = {
  layout: Layout | undefined
  shell?: CallingShell | undefined
  /** The file that the agent wants, as it named it. */
  out?: string | undefined
}

/** `isSaved` says whether the wanted file has been written. */
export function answerFiles({ layout, out, shell }: Saving): AnswerFiles & { isSaved: () => boolean } {
  let wanted = out
  return {
    isWanted: out !== undefined,
    isSaved: () => out !== undefined && wanted === undefined,
    async save(file) {
      const { cwd, fs } = shell ?? { cwd: '/', fs: layout && (await shellFs(layout)).fs }
      const folder = layout?.chat.shellRoot ?? cwd
      if (!fs) throw new Error('There is no folder here in which a file can be saved.')
      const kind = `${file.mimeType ? `${file.mimeType}, ` : ''}${file.bytes.length} bytes`
      if (wanted !== undefined) {
        const name = wanted
        await fs.writeFile(fs.resolvePath(cwd, name), file.bytes).catch((error: unknown) => {
          throw new Error(`cannot write ${name}: ${messageOf(error)}`, { cause: error })
        })
        wanted = undefined
        return `Wrote ${name}: ${kind}.`
      }
      const saved = await saveNew(fs, folder, file)
      return `Saved ${cwd === folder ? `./${path.posix.basename(saved)}` : saved} (${kind}).`
    },
  }
}

/** Never replaces a file, because the agent didn't choose the name. */
async function saveNew(fs: CallingShell['fs'], folder: string, { bytes, mimeType, name }: AnswerFile): Promise<string> {
  const { ext, name: stem } = path.posix.parse(sanitizeFilename(name))
  for (let number = 1; ; number++) {
    const file = path.posix.join(folder, `${stem}${number > 1 ? `-${number}` : ''}${ext || extensionFor(mimeType)}`)
    try {
      await fs.createExclusive?.(file, { mode: 0o644 })
    } catch (error) {
      if (codeOf(error) === 'EEXIST') continue
      throw error
    }
    try {
      await fs.writeFile(file, bytes)
      return file
    } catch (error) {
      await fs.rm(file, { force: true })
      throw error
    }
  }
}

/** The name of the file to which an address leads. */
export function nameInAddress(address: string): string {
  const last = /([^/\\]*)[/\\]*$/.exec(address.replace(/[?#].*$/s, ''))?.[1] ?? ''
  try {
    return decodeURIComponent(last)
  } catch {
    return last
  }
}

/** Types whose own name is the usual extension, such as image/png and application/pdf. */
const extensionFor = (mimeType = '') => {
  const [, kind = ''] = /^[a-z]+\/(?:x-)?([a-z\d]{2,5})(?:\+xml)?(?:;|$)/i.exec(mimeType) ?? []
  return kind && kind !== 'plain' ? `.${kind.toLowerCase()}` : ''
}

/** Long texts are cleaned in pieces of about this length, so that nothing else has to wait. */
const PIECE_LENGTH = 1_000_000

/** Cleans a file that is a text. Any other would be damaged by this. */
export async function cleanedFile(bytes: Uint8Array, clean: (text: string) => string): Promise<Uint8Array> {
  if (!isUtf8(bytes) || bytes.includes(0)) return bytes
  const text = Buffer.from(bytes).toString()
  const pieces: string[] = []
  for (let from = 0; from < text.length;) {
    const end = text.indexOf('\n', from + PIECE_LENGTH)
    const to = end < 0 ? text.length : end
    pieces.push(clean(text.slice(from, to)))
    from = to
    await nextTurn()
  }
  const cleaned = pieces.join('')
  return cleaned === text ? bytes : Buffer.from(cleaned)
}
