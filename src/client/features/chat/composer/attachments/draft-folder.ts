import type { Draft } from '../../../../../shared/drafts.ts'
import { relativeHostPath } from '../../../../../shared/host-path.ts'
import { api } from '../../../../common/base/bridge-api.ts'
import { captureException } from '../../../../common/base/capture.ts'
import { pathOf, type AttachedItem } from '../../../../common/attachments/attached-item.ts'
import { base64Of, type UnreadFile } from '../../../../common/attachments/read-file.ts'

/** Pasted content that isn't a file yet, or one that may soon be gone. */
export type LooseFile = Extract<AttachedItem, { content: string }> | UnreadFile

/** Large files are sent in pieces, so that the window stays responsive. Four Base64 characters are three bytes. */
const SLICE_BYTES = 3 * 2 ** 18
const SLICE_LENGTH = (SLICE_BYTES / 3) * 4

/**
 * Manages what a composer stores in its drafts' folders. Pasted things outlive the window there, and everything in the folder gets sent.
 */
export function createDraftFolder() {
  let tidied: Promise<unknown> = Promise.resolve()
  const own = new Set<string>()
  let underWay = 0
  async function put(draftId: string, file: LooseFile): Promise<string | undefined> {
    const { id: itemId, name } = file
    let path: string | undefined
    underWay++
    try {
      for await (const piece of piecesOf(file)) {
        path = (await api?.drafts.stage({ draftId, itemId, name, ...piece }))?.path
        if (path === undefined) return undefined
        own.add(path)
      }
      return path
    } catch (error) {
      // Everything in the folder gets sent, so half a file must not stay there.
      if (path !== undefined) await api?.drafts.trash({ draftId, path })
      throw error
    } finally {
      underWay--
    }
  }
  return {
    /** Whether content is on its way into a draft's folder. The draft must stay, even if it is still empty. */
    isReceiving: () => underWay > 0,
    /**
     * Saves a pasted file in the folder of a box's draft and returns its path. Returns undefined if that failed, or if the box shows another
     * draft by then. `draft` is the id of the box's draft, which it creates if necessary.
     */
    async keep(
      file: LooseFile,
      box: { draft: () => Promise<string>; shown: () => string | null | undefined },
    ): Promise<string | undefined> {
      try {
        const draftId = await box.draft()
        const path = await put(draftId, file)
        return box.shown() === draftId ? path : undefined
      } catch (error) {
        captureException(error)
        return undefined
      }
    },
    /** Whether the composer wrote this file itself, so that it already shows it or has removed it again. */
    knows: (path: string): boolean => own.has(path),
    /** Deletes the files of items that the person removed. */
    tidy({ folder, id: draftId }: Draft, before: readonly AttachedItem[], after: readonly AttachedItem[]): void {
      const gone = before.map(pathOf).filter((path) => isInside(path, folder) && !after.some((item) => pathOf(item) === path))
      if (gone.length)
        tidied = Promise.all([tidied, ...gone.map((path = '') => api?.drafts.trash({ draftId, path }))]).catch(captureException)
    },
    /** Settles once the files of all removed items are deleted, so that none of them gets sent. */
    whenTidy: () => tidied,
  }
}

type Piece = { content: string; from?: number } | { copyOf: string }

/** An empty file has one piece, too. */
async function* piecesOf(file: LooseFile): AsyncGenerator<Piece> {
  if ('data' in file && file.borrowedPath !== undefined) return yield { copyOf: file.borrowedPath }
  const count = Math.ceil('data' in file ? file.data.size / SLICE_BYTES : file.content.length / SLICE_LENGTH)
  for (let index = 0; index < Math.max(1, count); index++) {
    const from = index * SLICE_BYTES
    const content =
      'data' in file
        ? await base64Of(file.data.slice(from, from + SLICE_BYTES))
        : file.content.slice(index * SLICE_LENGTH, (index + 1) * SLICE_LENGTH)
    yield { content, ...(from > 0 && { from }) }
  }
}
export type DraftFolder = ReturnType<typeof createDraftFolder>

export const isInside = (path: string | undefined, folder: string | undefined): boolean =>
  path !== undefined && folder !== undefined && !!relativeHostPath(folder, path)
