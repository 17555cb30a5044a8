/*
 * Renders the rows of a dropdown menu that has two views in one panel: the main one, with files,
 * actions and an entry to the skills, and the list of skills under a back row. One flag picks the
 * view, and `turnTo` changes it and then moves the keyboard focus. Choices go out through the
 * callbacks in the props.
 */
import { Paperclip, Sparkles } from 'lucide-react'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { DropdownMenuItem } from '../../../kit/ui/dropdown-menu.tsx'
import type { ComposerAction, ComposerSkill } from './slash-menu/entries.ts'
import { ActionItem, BackItem, SkillItem } from './slash-menu/rows.tsx'

export type PlusMenuItemsProps = {
  actions?: readonly ComposerAction[]
  skills?: readonly ComposerSkill[]
  onFiles: () => void
  onSkill: (skill: ComposerSkill) => void
}

/** The items of the menu under a composer's plus button. The menu can switch to the list of skills and back. */
export function PlusMenuItems({ actions = [], onFiles, onSkill, skills = [] }: PlusMenuItemsProps) {
  const [isListingSkills, setListingSkills] = useState(false)
  const panel = useRef<HTMLDivElement>(null)
  /** Moves the focus to the first skill, and back to where it was. */
  const turnTo = (isSkills: boolean) => {
    // The new rows must be in the DOM before the query below, which would otherwise find the rows
    // of the view being left.
    flushSync(() => setListingSkills(isSkills))
    const rows = Array.from(panel.current?.querySelectorAll<HTMLElement>('[role=menuitem]') ?? [])
    // Index 1 skips the back row. On the way back, -1 finds the skills row, which comes last.
    rows.at(isSkills ? 1 : -1)?.focus()
  }
  return (
    <div className={isListingSkills ? 'w-100 max-w-full' : undefined} ref={panel}>
      {isListingSkills ? (
        <>
          <BackItem label="Skills" onSelect={() => turnTo(false)} />
          {skills.map((skill) => (
            <SkillItem key={skill.id} onSelect={() => onSkill(skill)} skill={skill} />
          ))}
        </>
      ) : (
        <>
          <DropdownMenuItem onSelect={onFiles}>
            <Paperclip />
            Add files…
          </DropdownMenuItem>
          {actions.map((action) => (
            <ActionItem action={action} key={action.label} onSelect={action.onSelect} />
          ))}
          {skills.length > 0 && (
            <DropdownMenuItem
              onSelect={(event) => {
                // Cancels the item's default action, so that the menu stays open to show the list.
                event.preventDefault()
                turnTo(true)
              }}
            >
              <Sparkles />
              Skills…
            </DropdownMenuItem>
          )}
        </>
      )}
    </div>
  )
}
