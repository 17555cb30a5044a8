import { useEffect, useRef, type RefObject } from 'react'
import type { Draft, DraftPath } from '../../../../shared/drafts.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { pathOf, type AttachedItem } from '../../../common/attachments/attached-item.ts'
import { isInside, type DraftFolder } from './attachments/draft-folder.ts'
import type { PromptInputHandle } from './prompt-input.tsx'

type FolderItems = {
  draft: Pick<Draft, 'id' | 'attached' | 'folder' | 'inFolder'> | undefined
  input: RefObject<PromptInputHandle | null>
  /** Knows which files the composer itself put into the draft's folder. */
  staging: Pick<DraftFolder, 'knows'>
}

/** Keeps the composer's attachments in step with the files in the draft's folder. */
export function useFolderItems({ draft, input, staging }: FolderItems): void {
  const seen = useRef<{ id: string; paths: string[] }>(undefined)
  const latest = useRef({ draft, staging })
  useEffect(() => {
    latest.current = { draft, staging }
  })
  const { id, inFolder } = draft ?? {}
  useEffect(() => {
    const { draft: now, staging: own } = latest.current
    const before = seen.current
    const entries = inFolder ?? []
    const paths = entries.map(({ path }) => path)
    seen.current = id === undefined ? undefined : { id, paths }
    const handle = input.current
    if (!now || id === undefined) return
    if (before?.id !== id) {
      // Without a composer there is nothing to fill, so the next run counts as the first one.
      if (!handle) return void (seen.current = undefined)
      const { items } = handle.snapshot()
      const missing = entries.filter(
        ({ path }) => !own.knows(path) && !isAttached(now.attached, path) && !items.some((item) => standsFor(item, path)),
      )
      if (!missing.length && now.folder === undefined) return
      const keep = (path: string) => !isInside(path, now.folder) || paths.includes(path) || own.knows(path)
      return handle.mergeItems({ added: missing.map(itemOf), gone: [], keep })
    }
    const added = entries.filter(({ path }) => !before.paths.includes(path) && !own.knows(path))
    const gone = before.paths.filter((path) => !paths.includes(path))
    if (added.length || gone.length) handle?.mergeItems({ added: added.map(itemOf), gone })
  }, [id, inFolder, input])
}

const isAttached = (attached: readonly DraftPath[] | undefined, path: string) => attached?.some((each) => each.path === path) ?? false
/** Pasted content was written to the folder under its own name. */
const standsFor = (item: AttachedItem, path: string) =>
  pathOf(item) === path || (item.type === 'file' && 'content' in item && item.name === nameOfPath(path))

export function itemOf({ kind, path }: DraftPath): AttachedItem {
  if (kind === 'folder') return { type: 'folder', id: path, path }
  return { type: 'file', id: path, name: nameOfPath(path), path }
}
