import { stripDictatedMarks } from '@tesselwick/shared/prompt-text/dictated.ts'
import { nameSkills } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { Draft } from '../../../../shared/drafts.ts'
import { commentCount } from '../../../common/comments/use-move-comments.ts'

/** The lines of a draft's text in readable form. */
export const linesOfDraft = ({ words }: Pick<Draft, 'words'>): string[] =>
  words.split('\n').flatMap((line) => nameSkills(stripDictatedMarks(line)).trim() || [])

/** A draft's title: the first line of its text. */
export const titleOfDraft = (draft: Pick<Draft, 'words'>): string | undefined => linesOfDraft(draft).at(0)

/** A name for any draft. One without text is named after what will be sent with it. */
export function nameOfDraft(draft: Draft, comments: number): string {
  const files = draft.attached?.length ?? 0
  const title = titleOfDraft(draft)
  if (title !== undefined) return title
  if (files) return files === 1 ? 'One file' : `${files} files`
  return comments ? commentCount(comments) : 'Empty draft'
}
