import { reasonOf } from '../../../rpc/reason-of.ts'
import { toast } from '../../ui/toast/index.ts'

/** By the system's code for it, what the person can do something about. */
const REASONS: [RegExp, string][] = [
  [/^ENOENT\b/, 'The file is no longer there. Trying again puts it back.'],
  [/^EISDIR\b/, 'A folder lies there now under the file’s name.'],
  [/^(?:EACCES|EPERM|EROFS)\b/, 'You may read this file, but not change it.'],
]
/** How the app's own sentences about a save begin. */
const SENTENCE = /^(?:Another program|Tesselwick) /

/** Says that what an editor shows is not in its file, with the reason that the save failed for. */
export function tellUnsaved(detail = ''): void {
  const cause = new Error(detail)
  const own = SENTENCE.test(detail) ? `${detail.replace(/\.$/, '')}.` : undefined
  const reason = own ?? REASONS.find(([code]) => code.test(detail))?.[1] ?? reasonOf(cause)
  toast.error('Couldn’t save your changes', { cause, ...(reason && { description: reason }) })
}
