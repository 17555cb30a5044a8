/*
 * Asks the places that keep the person's words what they couldn't write, and turns each yes into a
 * named loss.
 */
import type { AtStake, EndingScope } from '../../../src/shared/at-stake-words.ts'
import { BEGUN_COMMENTS_KEY, STAGED_ASKS_KEY, UNSENT_FEEDBACK_KEY } from '../../../src/shared/kept-files.ts'
import { hasUnsavedDrafts } from '../drafts/drafts.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { hasUnwrittenEdits } from '../unsaved-edits/unsaved-edits.ts'

/** What the person wrote that exists only in memory, because the disk didn't accept it. */
export async function unsavedWords({ kind }: EndingScope): Promise<AtStake[]> {
  // Only the end of the app takes this process's memory with it.
  if (kind !== 'app') return []
  // Each entry is a name or `false`. Two comment keys share one name, so it appears once.
  const unsaved = [
    (await hasUnsavedDrafts()) && 'your drafts',
    [STAGED_ASKS_KEY, BEGUN_COMMENTS_KEY].some((key) => keptState.hasUnsavedMembers(key)) && 'your comments on files',
    keptState.hasUnsavedMembers(UNSENT_FEEDBACK_KEY) && 'your feedback',
    hasUnwrittenEdits() && 'open files',
  ]
  return unsaved.flatMap((name) => (name ? [{ kind: 'words', name, fate: 'lost' }] : []))
}
