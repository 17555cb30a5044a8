import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import type { SaveStatus } from '../../../../common/files/live/save-queue.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { MAY_NOT_CHANGE } from './editor-notes.tsx'

/** What only an unsaved file needs to say, by the system's error code. */
const REASONS: [RegExp, string][] = [
  [/^ENOENT\b/, 'The file is no longer there. Trying again brings it back.'],
  [/^EISDIR\b/, 'There’s now a folder with the file’s name.'],
  [/^(?:EACCES|EPERM)\b/, MAY_NOT_CHANGE],
]
/** How the app's own explanations of a failed save begin. */
const SENTENCE = /^(?:Another program|Tesselwick) /

/** If changes to a file couldn't be saved, tells the person so, and why, until they are. */
export function tellUnsaved(hostPath: string, status: SaveStatus, detail = ''): void {
  const id = `unsaved:${hostPath}`
  if (status === 'saved') toast.dismiss(id)
  if (status !== 'error') return
  const cause = new Error(detail)
  const own = SENTENCE.test(detail) ? `${detail.replace(/\.$/, '')}.` : undefined
  const reason = own ?? REASONS.find(([code]) => code.test(detail))?.[1] ?? reasonOf(cause)
  toast.error('Couldn’t save your changes', { cause, id, ...(reason && { description: reason }) })
}
