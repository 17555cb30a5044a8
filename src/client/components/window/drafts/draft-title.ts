import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { renderSkillMentionsAsText } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { Draft } from '../../../../shared/drafts.ts'
import { commentCount } from '../asks/use-move-asks.ts'

/** The lines of a draft's words, as the person reads them. */
export const linesOfDraft = ({ words }: Pick<Draft, 'words'>): string[] =>
  words.split('\n').flatMap((line) => renderSkillMentionsAsText(stripDictatedMarks(line)).trim() || [])

/** What a draft is called by: the first line of its words. */
export const titleOfDraft = (draft: Pick<Draft, 'words'>): string | undefined => linesOfDraft(draft).at(0)

/** The same for one that may have no words: then by what goes with it. */
export function nameOfDraft(draft: Draft, comments: number): string {
  const files = draft.attached?.length ?? 0
  const title = titleOfDraft(draft)
  if (title !== undefined) return title
  if (files) return files === 1 ? 'One file' : `${files} files`
  return comments ? commentCount(comments) : 'Empty draft'
}
