import type { Draft } from '../../../../shared/drafts.ts'
import { relativeHostPath } from '../../../../shared/host-path.ts'
import { api } from '../../../lib/bridge-api.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { pathOf, type AttachedItem } from './attached-item.ts'

/** Pasted bytes that lie nowhere yet. */
export type LooseFile = Extract<AttachedItem, { content: string }>

/** Large files go in pieces, so that the window stays alive meanwhile. Four letters of Base64 are three bytes. */
const SLICE_LENGTH = 4 * 2 ** 18

/** What one box keeps in the folders of its drafts: pasted things outlive the window there, and all that lies there is sent. */
export function createDraftFolder() {
  let tidied: Promise<unknown> = Promise.resolve()
  const own = new Set<string>()
  return {
    /** Writes pasted bytes into a draft's folder, and answers where they lie. */
    async put(draftId: string, { content, id: itemId, name }: LooseFile): Promise<string | undefined> {
      let path: string | undefined
      for (let at = 0; at === 0 || at < content.length; at += SLICE_LENGTH) {
        const slice = { content: content.slice(at, at + SLICE_LENGTH), ...(at > 0 && { from: (at / 4) * 3 }) }
        path = (await api?.drafts.stage({ draftId, itemId, name, ...slice }))?.path
        if (path === undefined) return undefined
        own.add(path)
      }
      return path
    },
    /** Whether the box put something there itself: it shows that already, or took it out again. */
    knows: (path: string): boolean => own.has(path),
    /** Takes out what the person removed from the box. */
    tidy({ folder, id: draftId }: Draft, before: readonly AttachedItem[], after: readonly AttachedItem[]): void {
      const gone = before.map(pathOf).filter((path) => isInside(path, folder) && !after.some((item) => pathOf(item) === path))
      if (gone.length)
        tidied = Promise.all([tidied, ...gone.map((path = '') => api?.drafts.trash({ draftId, path }))]).catch(captureException)
    },
    /** Settles once nothing is sent any more that was removed. */
    whenTidy: () => tidied,
  }
}
export type DraftFolder = ReturnType<typeof createDraftFolder>

export const isInside = (path: string | undefined, folder: string | undefined): boolean =>
  path !== undefined && folder !== undefined && !!relativeHostPath(folder, path)
