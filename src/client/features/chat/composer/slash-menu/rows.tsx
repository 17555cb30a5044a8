/*
 * Renders the rows of the slash menu and the items of dropdown menus from the same small parts.
 * MenuEntryButton makes an entry an option of the listbox, and EntryRow picks its content by the
 * entry's kind. The row components return fragments, so their parts become direct children of the
 * button or menu item around them. No highlight is stored here: it comes in as props, and pointer
 * moves go back out through onHighlight.
 */
import { ChevronLeft } from 'lucide-react'
import { useEffect, useRef, type ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { DropdownMenuItem } from '../../../../kit/ui/dropdown-menu.tsx'
import { FuzzyHighlight } from '../../../../kit/ui/fuzzy-highlight.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import type { ComposerAction, ComposerApp, ComposerCommand, ComposerSkill, MenuEntry, SkillMatch } from './entries.ts'

/**
 * Used for matches in a skill's name only. Matches in its description keep the default look of
 * FuzzyHighlight.
 */
const SKILL_NAME_MATCH_CLASS_NAME = 'bg-transparent font-semibold text-brand-ink'

type MenuEntryButtonProps = {
  id: string
  entry: MenuEntry
  isHighlighted: boolean
  /** Shows the pointer's place, while no entry is highlighted. */
  marksPointer: boolean
  /**
   * False after the pointer has set the highlight. Scrolling then could put another row under the
   * pointer, which would take the highlight in turn.
   */
  scrollsIntoView: boolean
  onChoose: () => void
  /**
   * Called on pointer moves, but not while the entry is already highlighted, so moving about
   * within one row doesn't report it again and again.
   */
  onHighlight: () => void
}

/** Acts on mouse down, so that the editor keeps the focus. */
export function MenuEntryButton({ entry, id, isHighlighted, marksPointer, onChoose, onHighlight, scrollsIntoView }: MenuEntryButtonProps) {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // With 'nearest', the list moves no further than it must, and not at all if the row is in
    // view.
    if (isHighlighted && scrollsIntoView) button.current?.scrollIntoView({ block: 'nearest' })
  }, [isHighlighted, scrollsIntoView])
  return (
    <button
      aria-selected={isHighlighted}
      className={cn(
        'flex h-7 w-full items-center gap-2 rounded-sm px-2 text-left text-sm select-none data-highlighted:bg-accent',
        marksPointer && 'hover:bg-accent',
      )}
      data-highlighted={isHighlighted ? '' : undefined}
      id={id}
      onMouseDown={(event) => {
        // This applies to every mouse button, so a right or middle press doesn't move the focus
        // either. Only the main button, 0, chooses.
        event.preventDefault()
        if (event.button === 0) onChoose()
      }}
      onPointerMove={isHighlighted ? undefined : onHighlight}
      ref={button}
      role="option"
      tabIndex={-1}
      type="button"
    >
      <EntryRow entry={entry} />
    </button>
  )
}

function EntryRow({ entry }: { entry: MenuEntry }) {
  switch (entry.kind) {
    case 'action':
      return (
        <ActionRow action={entry.action}>
          <FuzzyHighlight ranges={entry.labelRanges} text={entry.action.label} />
        </ActionRow>
      )
    case 'command':
      return <CommandMenuRow command={entry.command} />
    case 'app':
      return <AppMenuRow app={entry.app} ranges={entry.ranges} />
    case 'skill':
      // The spread hands over the skill and both ranges as props. SkillMenuRow doesn't read the
      // kind that comes along.
      return <SkillMenuRow {...entry} />
  }
}

/**
 * Takes the label as children, because the slash menu passes one with its matches marked, and
 * ActionItem a plain one.
 */
const ActionRow = ({ action, children }: { action: ComposerAction; children: ReactNode }) => (
  <>
    <Mark>{action.icon}</Mark>
    <span className="truncate">{children}</span>
  </>
)
const Mark = ({ children }: { children: ReactNode }) => (
  <span className="grid size-4 shrink-0 place-items-center text-muted-foreground">{children}</span>
)
/**
 * The automatic left margin pushes this to the right end of the row. It doesn't shrink, so a long
 * description is cut instead.
 */
const Kind = ({ children }: { children: ReactNode }) => (
  <span className="ml-auto shrink-0 pl-3 text-xs text-muted-foreground">{children}</span>
)
const Description = ({ children }: { children: ReactNode }) => (
  <span className="min-w-0 truncate text-xs text-muted-foreground">{children}</span>
)

/**
 * Marks no matches, because a command's entry carries no ranges.
 */
const CommandMenuRow = ({ command }: { command: ComposerCommand }) => (
  <>
    <Mark>{command.icon}</Mark>
    <span className="shrink-0">/{command.name}</span>
    <Description>{command.description}</Description>
    <Kind>App</Kind>
  </>
)

export const AppMenuRow = ({ app, ranges }: { app: ComposerApp; ranges?: readonly number[] }) => (
  <>
    <Mark>
      <AppChipIcon slug={app.slug} />
    </Mark>
    <span className="truncate">
      <FuzzyHighlight ranges={ranges} text={app.name} />
    </span>
    <Kind>App</Kind>
  </>
)

/**
 * The ranges must count from the start of the plain name, as matchSkills returns them. For
 * "team:plan" and the query "plan", [5, 9] in the qualified name has become [0, 4] here. The name
 * takes up to half of the row before it is cut.
 */
const SkillMenuRow = ({ descriptionRanges, nameRanges, skill }: SkillMatch) => (
  <>
    <span className="max-w-1/2 shrink-0 truncate">
      /<FuzzyHighlight matchClassName={SKILL_NAME_MATCH_CLASS_NAME} ranges={nameRanges} text={skill.name} />
    </span>
    <Description>
      <FuzzyHighlight ranges={descriptionRanges} text={skill.description} />
    </Description>
    {skill.source && <SkillSource {...skill.source} />}
  </>
)

/**
 * With a location, the label gets a tooltip that shows it. The span repeats the classes of Kind,
 * because asChild passes the trigger's props and ref to its child, and Kind would drop them.
 */
function SkillSource({ label, location }: NonNullable<ComposerSkill['source']>) {
  if (location === undefined) return <Kind>{label}</Kind>
  return (
    <Tooltip delayDuration={0} disableHoverableContent>
      <TooltipTrigger asChild>
        <span className="ml-auto shrink-0 pl-3 text-xs text-muted-foreground">{label}</span>
      </TooltipTrigger>
      <TooltipContent className="break-all">{location}</TooltipContent>
    </Tooltip>
  )
}

/**
 * The margin and line above appear only if something precedes the header, so a menu that begins
 * with a header has no line at its top.
 */
export const MenuGroupHeader = ({ keyHint, label }: { keyHint?: string; label: string }) => (
  <div
    className={cn(
      'mx-1 flex items-center gap-2 px-1 pt-2 pb-1 text-xs text-muted-foreground select-none',
      'not-first:mt-1 not-first:border-t not-first:border-border',
    )}
    role="presentation"
  >
    <span className="truncate">{label}</span>
    {keyHint && <kbd className="ml-auto shrink-0 rounded-xs px-1 font-sans text-2xs inset-ring inset-ring-border">{keyHint}</kbd>}
  </div>
)

/** An action in the menu under the composer's plus button. */
export const ActionItem = ({ action, onSelect }: { action: ComposerAction; onSelect: () => void }) => (
  <DropdownMenuItem onSelect={onSelect}>
    <ActionRow action={action}>{action.label}</ActionRow>
  </DropdownMenuItem>
)

export const BackItem = ({ label, onSelect }: { label: string; onSelect: () => void }) => (
  <DropdownMenuItem
    className="text-muted-foreground"
    onSelect={(event) => {
      // Selecting an item normally closes the dropdown menu. Preventing that keeps it open while
      // onSelect goes back.
      event.preventDefault()
      onSelect()
    }}
  >
    <ChevronLeft />
    {label}
  </DropdownMenuItem>
)

/**
 * Without ranges, nothing in the row is marked as a match.
 */
export const SkillItem = ({ onSelect, skill }: { onSelect: () => void; skill: ComposerSkill }) => (
  <DropdownMenuItem onSelect={onSelect}>
    <SkillMenuRow descriptionRanges={undefined} nameRanges={undefined} skill={skill} />
  </DropdownMenuItem>
)
