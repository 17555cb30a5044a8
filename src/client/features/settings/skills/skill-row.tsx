/*
 * Shows one skill as a row with a title, a one-line summary and a menu. Whether the source is
 * bundled decides if the text is a button, while `editable` decides only if the menu offers
 * Delete. The row deletes nothing itself: it calls `onDelete`, and its parent does the work.
 */
import { skillMentionToken } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { BUNDLED_SOURCES } from '../../../../shared/skill-sources.ts'
import { Badge } from '../../../kit/ui/badge.tsx'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../kit/ui/dropdown-menu.tsx'
import { MoreMenu } from '../../../kit/ui/more-menu.tsx'
import { handKeyboardOn } from '../hand-keyboard-on.ts'
import { useAsk } from '../use-ask.ts'
import { useShowFolder } from '../use-show-folder.ts'
import { skillSummary, skillTitle } from './skill-words.ts'

/** A skill. If the person can edit it, a click shows its folder. */
export function SkillRow({ onDelete, skill }: { onDelete: () => void; skill: ListedSkill }) {
  // Can be missing, in which case the menu leaves out "Change in a chat".
  const ask = useAsk()
  const { label, show } = useShowFolder()
  // The names have separate uses: `title` is what the person reads, `name` labels the menu, and
  // `id` goes into the mention token.
  const { description, editable, id, name, path, source, title, userInvocable } = skill
  // A bundled skill gets plain text instead of a button, and no "Agent only" badge even if it
  // can't be invoked by the person. Its menu can still show the folder.
  const isOurs = BUNDLED_SOURCES.has(source)
  // Built once, because both the plain and the clickable form of the row wrap the same words.
  const words = (
    <>
      <span className="flex min-w-0 items-center gap-2">
        <span className="min-w-0 font-medium wrap-anywhere">{skillTitle(title)}</span>
        {!userInvocable && !isOurs && <Badge title="Agents use it on their own. You can’t start it with a slash.">Agent only</Badge>}
      </span>
      <span className="line-clamp-1 text-xs wrap-anywhere text-muted-foreground" dir="auto">
        {skillSummary(description)}
      </span>
    </>
  )
  return (
    <div className="flex items-center gap-3 px-3.5 py-2 first:rounded-t-xl last:rounded-b-xl" ref={handKeyboardOn}>
      {isOurs ? (
        <div className="min-w-0 flex-1">{words}</div>
      ) : (
        <button className="min-w-0 flex-1 text-left" onClick={() => show(path)} type="button">
          {words}
        </button>
      )}
      <MoreMenu label={name}>
        {ask && (
          <DropdownMenuItem onSelect={() => ask(`Use /skill-creator to change ${skillMentionToken(id)} `)}>
            Change in a chat
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={() => show(path)}>{label}</DropdownMenuItem>
        {editable && <DropdownMenuSeparator />}
        {editable && (
          <DropdownMenuItem onSelect={onDelete} variant="destructive">
            Delete
          </DropdownMenuItem>
        )}
      </MoreMenu>
    </div>
  )
}
