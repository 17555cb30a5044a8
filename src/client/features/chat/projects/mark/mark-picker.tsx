/*
 * Lets a person pick a project's colour and its icon or emoji in a popover. Each pick goes to
 * onPick at once, and nothing is collected for later. With an empty search box it shows colours,
 * suggestions and the full sections; with text in it, only the matches. The suggestions come from
 * a model that gets the project's name and the emoji, so it is asked only once the emoji have
 * loaded.
 */
import { Search } from 'lucide-react'
import { type ReactNode, useDeferredValue, useMemo, useState } from 'react'
import { projectColor, projectTint, type ProjectColor } from '../state/project-colors.ts'
import { PROJECT_ICON_SECTIONS, searchProjectIcons } from '../state/project-icons.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../../../kit/ui/popover.tsx'
import { type Emoji, useEmojiSet } from './emoji-set.ts'
import { Cells, ColorRow, IconCells, IconSection, RelatedRow } from './mark-cells.tsx'
import type { MarkedProject } from './project-mark.tsx'
import type { DecisionBody } from '../../../../../../main/providers/decision/ask-decision-model.ts'
import { useDecision } from '../../../../common/chats/use-decision.ts'

/** A project has either an icon or an emoji. Setting one clears the other. */
type MarkChange = { color: ProjectColor } | { emoji: string; icon: '' } | { emoji: ''; icon: string }
/**
 * A change holds either a colour or a mark, so the receiver has to merge it into what the project
 * already has.
 */
type MarkPickerProps = { project: MarkedProject; onPick: (change: MarkChange) => void }

/** The names of the emoji categories, by number. The category for parts of other emoji is left out. */
const GROUPS: readonly [group: number, label: string][] = [
  [0, 'Smileys'],
  [1, 'People'],
  [3, 'Animals and nature'],
  [4, 'Food and drink'],
  [5, 'Travel and places'],
  [6, 'Activities'],
  [7, 'Objects'],
  [8, 'Symbols'],
  [9, 'Flags'],
]

/** Opens below the element that shows the current icon. */
export function MarkPicker({ children, ...props }: MarkPickerProps & { children: ReactNode }) {
  return (
    <Popover>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent align="start" aria-label="Mark" className="flex w-auto flex-col p-3" maxHeight="26rem">
        <MarkChoice {...props} />
      </PopoverContent>
    </Popover>
  )
}

function MarkChoice({ onPick, project }: MarkPickerProps) {
  const [query, setQuery] = useState('')
  // The input shows each keystroke at once, while the large grids follow with the deferred value.
  // A query of only spaces becomes empty and counts as no search.
  const asked = useDeferredValue(query).trim().toLowerCase()
  const emoji = useEmojiSet()
  const related = useRelatedEmoji(project.name, emoji)
  // Worked out again only when the query or the emoji set changes, not when a new colour is
  // picked.
  const found = useMemo(() => ({ emoji: emojiNamed(emoji, asked), icons: searchProjectIcons(asked) }), [asked, emoji])
  const color = projectColor(project)
  // The icon has to be emptied along with this, because ProjectFace looks at the icon first and a
  // leftover one would hide the emoji.
  const pickEmoji = (unicode: string) => onPick({ emoji: unicode, icon: '' })
  const cells = { chosen: project.icon, onPick: (icon: string) => onPick({ emoji: '', icon }) }
  return (
    <div className="tint flex min-h-0 w-[18.5rem] flex-col" style={projectTint(color)}>
      <label className="mb-2 flex h-8 shrink-0 items-center gap-2 rounded-md bg-field px-2 inset-ring inset-ring-input focus-within:inset-ring-ring">
        <Search className="text-muted-foreground" size={14} />
        <input
          aria-label="Search icons and emoji"
          className="min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-muted-foreground"
          onChange={({ target }) => setQuery(target.value)}
          placeholder="Search icons and emoji"
          value={query}
        />
      </label>
      <div className="-mr-3 min-h-0 flex-1 overflow-x-hidden overflow-y-auto overscroll-contain [scrollbar-gutter:stable]">
        {asked ? (
          <>
            {found.icons.length > 0 && (
              <IconSection label="Icons">
                <IconCells {...cells} icons={found.icons} />
              </IconSection>
            )}
            {found.emoji.length > 0 && (
              <IconSection label="Emoji">
                <Cells emoji={found.emoji} onPick={pickEmoji} />
              </IconSection>
            )}
            {!found.icons.length && !found.emoji.length && <p className="px-2 py-3 text-sm text-muted-foreground">Nothing found</p>}
          </>
        ) : (
          <>
            <ColorRow color={color} onPick={(picked) => onPick({ color: picked })} />
            {related.isAvailable && (
              <IconSection label={`Suggested for “${project.name}”`}>
                <RelatedRow onPick={pickEmoji} suggestions={related.suggestions} />
              </IconSection>
            )}
            {PROJECT_ICON_SECTIONS.map(({ icons, label }) => (
              <IconSection key={label} label={label}>
                <IconCells {...cells} icons={icons} />
              </IconSection>
            ))}
            {emoji.length > 0 &&
              GROUPS.map(([group, label]) => (
                <IconSection key={label} label={label}>
                  <Cells emoji={emoji.filter((each) => each.group === group)} onPick={pickEmoji} />
                </IconSection>
              ))}
          </>
        )}
      </div>
    </div>
  )
}

/**
 * Eight full rows of the eight-column grid. The limit applies to emoji only; icons are shown as
 * searchProjectIcons returns them.
 */
const MOST_FOUND = 64

/**
 * Every word asked for must begin some word of the label, in any order: "fa gr" finds "grinning
 * face", but "ace" doesn't. The query must already be in lower case, because only the label is
 * lowered here.
 */
function emojiNamed(emoji: readonly Emoji[], asked: string): Emoji[] {
  const words = asked.split(/\s+/).filter(Boolean)
  // Without this, `every` would hold for an empty list and all emoji would match.
  if (!words.length) return []
  const isFound = ({ label }: Emoji) => {
    // Splits at everything that is neither a letter nor a digit in any script, so "T-Rex" gives
    // "t" and "rex".
    const own = label.toLowerCase().split(/[^\p{L}\p{N}]+/u)
    return words.every((word) => own.some((each) => each.startsWith(word)))
  }
  return emoji.filter(isFound).slice(0, MOST_FOUND)
}

/** The category for skin tones and hair styles, which are only parts of other emoji. */
const COMPONENTS = 2
/** How many options a single question to the model can have and still get a good answer. */
const CHUNK = 250
/**
 * The answer for "nothing fits". It equals no emoji, so the lookup in useRelatedEmoji drops it.
 */
const NONE = 'none'
const ACTIVITY = { purpose: 'project-emoji', surface: 'projects' }

/** Splits the emoji into several questions. The model can name one emoji for each. */
function questionsFor(emoji: readonly Emoji[]): DecisionBody['questions'] {
  const offered = emoji.filter(({ group }) => group !== COMPONENTS)
  // 600 emoji make three questions, emoji-0 to emoji-2, with 250, 250 and 100 options. No emoji
  // make no questions.
  const chunks = Array.from({ length: Math.ceil(offered.length / CHUNK) }, (_, at) => offered.slice(at * CHUNK, (at + 1) * CHUNK))
  return Object.fromEntries(
    chunks.map((chunk, number) => [
      `emoji-${number}`,
      {
        type: 'choice' as const,
        instructions: 'Which emoji best represents the project named in the state? Pick none if nothing fits.',
        criteria: { [NONE]: 'None of these fit', ...Object.fromEntries(chunk.map(({ label, unicode }) => [unicode, label])) },
      },
    ]),
  )
}

/** Emoji that fit a project's name. A model suggests them, if one is available. */
function useRelatedEmoji(name: string, emoji: readonly Emoji[]): { isAvailable: boolean; suggestions?: Emoji[] } {
  // Stays undefined while the name is blank or the emoji haven't loaded. It is memoised because
  // building it goes through the whole emoji set.
  const ask = useMemo(
    () => (name.trim() && emoji.length ? { questions: questionsFor(emoji), state: { project: name.trim() } } : undefined),
    [emoji, name],
  )
  // The key holds the trimmed name, as the question does, so a space typed at the end doesn't make
  // it a different question.
  const { available, latest } = useDecision(ask, { activity: ACTIVITY, queryKey: ['project-emoji', name.trim()] })
  const chosen = latest && Object.values(latest.answers).map(({ choice }) => choice)
  // Suggestions are left out until there is an answer, and RelatedRow then keeps an empty row. An
  // empty list means that nothing fitted, and the row says so. Three answers with one "none" among
  // them give two emoji, since flatMap drops what isn't found.
  return {
    isAvailable: available === true,
    ...(chosen && { suggestions: chosen.flatMap((unicode) => emoji.find((each) => each.unicode === unicode) ?? []) }),
  }
}
