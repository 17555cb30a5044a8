/*
 * Looks up the history that a kept copy belongs to and hands the facts of the viewed version down
 * through a context.
 */
import { useMemo, type ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { nameOfPath } from '../../../shared/host-path.ts'
import { useFileVersions } from './use-file-versions.ts'
import { ShownVersionContext } from './version-shown.ts'
import { lineOf } from './version-words.ts'

/** Tells the views below it which version they draw. */
export function ShownVersion({ chatId, children, copy }: { chatId: ChatId; children: ReactNode; copy: string }) {
  const { data } = useFileVersions(chatId, copy)
  const { file, viewing } = data ?? {}
  // Readers of a context redraw when its value is a new object, so this one stays the same until
  // `file` or `viewing` changes.
  const facts = useMemo(
    () => file && viewing && { line: lineOf(viewing), name: nameOfPath(file), number: viewing.number, size: viewing.size },
    [file, viewing],
  )
  // Until the history is there the context holds undefined, and the children are drawn all the
  // same.
  return <ShownVersionContext value={facts || undefined}>{children}</ShownVersionContext>
}
