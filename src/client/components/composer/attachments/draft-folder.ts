import type { Draft } from '../../../../shared/drafts.ts'
import { relativeHostPath } from '../../../../shared/host-path.ts'
import { api } from '../../../lib/bridge-api.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { pathOf, type AttachedItem } from './attached-item.ts'

/** Pasted content that isn't a file yet. */
export type LooseFile = Extract<AttachedItem, { content: string }>

/** Large files are sent in pieces, so that the window stays responsive. Four Base64 characters are three bytes. */
const SLICE_LENGTH = 4 * 2 ** 18

/**
 * Manages what a composer stores in its drafts' folders. Pasted things outlive the window there, and everything in the folder gets sent.
 */
export function createDraftFolder() {
  let tidied: Promise<unknown> = Promise.resolve()
  const own = new Set<string>()
  return {
    /** Writes pasted content into a draft's folder and returns its path. */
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
export type DraftFolder = ReturnType<typeof createDraftFolder>

export const isInside = (path: string | undefined, folder: string | undefined): boolean =>
  path !== undefined && folder !== undefined && !!relativeHostPath(folder, path)
