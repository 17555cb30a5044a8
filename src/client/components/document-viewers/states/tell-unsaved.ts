import { reasonOf } from '../../../rpc/reason-of.ts'
import { toast } from '../../ui/toast/index.ts'
import { MAY_NOT_CHANGE } from './editor-notes.tsx'

/** By the system's code for it, what the person can do something about. */
const REASONS: [RegExp, string][] = [
  [/^ENOENT\b/, 'The file is no longer there. Trying again brings it back.'],
  [/^EISDIR\b/, 'There’s now a folder with the file’s name.'],
  [/^(?:EACCES|EPERM|EROFS)\b/, MAY_NOT_CHANGE],
]
/** How the app's own sentences about a save begin. */
const SENTENCE = /^(?:Another program|Tesselwick) /

/** Says that what an editor shows is not in its file, with the reason that the save failed for. With an `id`, it stands there once. */
export function tellUnsaved(detail = '', id?: string): void {
  const cause = new Error(detail)
  const own = SENTENCE.test(detail) ? `${detail.replace(/\.$/, '')}.` : undefined
  const reason = own ?? REASONS.find(([code]) => code.test(detail))?.[1] ?? reasonOf(cause)
  toast.error('Couldn’t save your changes', { cause, ...(id && { id }), ...(reason && { description: reason }) })
}
