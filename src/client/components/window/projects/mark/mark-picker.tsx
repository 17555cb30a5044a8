/*
 * Lets a person pick a project's color, icon or emoji from a popover. With an empty search,
 * `MarkChoice` lists colors, suggestions and the whole sets by section; with words in it, only the
 * icons and emoji that match. Each pick goes straight out through `onPick` and no copy is kept, so
 * the color and the chosen icon are read from `project` again on the next render.
 */
import { Search } from 'lucide-react'
import { useDeferredValue, useMemo, useState, type ReactNode } from 'react'
import { projectColor, projectTint, type ProjectColor } from '../../../../lib/projects/project-colors.ts'
import { PROJECT_ICON_SECTIONS, searchProjectIcons } from '../../../../lib/projects/project-icons.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popover.tsx'
import { useEmojiSet, type Emoji } from './emoji-set.ts'
import { Cells, ColorRow, IconCells, IconSection, RelatedRow } from './mark-cells.tsx'
import type { MarkedProject } from './project-mark.tsx'
import { useRelatedEmoji } from './related-emoji.ts'

/** A mark is an icon or an emoji: the empty one takes the other's place. */
export type MarkChange = { color: ProjectColor } | { emoji: string; icon: '' } | { emoji: ''; icon: string }
type MarkPickerProps = { project: MarkedProject; onPick: (change: MarkChange) => void }

/** The emoji's groups, by their numbers. Parts of other emoji have none of their own. */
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

/** Opens under what shows the mark now. */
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
  // Deferring lets the field keep up with typing while the long lists redraw after it. Spaces
  // alone trim to nothing and count as no search.
  const asked = useDeferredValue(query).trim().toLowerCase()
  // Empty until the set has loaded, and also if loading failed. The emoji sections are then left
  // out while icons stay usable.
  const emoji = useEmojiSet()
  const related = useRelatedEmoji(project.name, emoji)
  // Depends on `emoji` too, so a search typed before the set arrives fills in by itself once it
  // does.
  const found = useMemo(() => ({ emoji: emojiNamed(emoji, asked), icons: searchProjectIcons(asked) }), [asked, emoji])
  const color = projectColor(project)
  // Both fields go out in one change, here and for icons below, so that a project doesn't end up
  // with an icon and an emoji at once.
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
 * The most emoji drawn for one search, since a single letter can match a large part of the set.
 * Icons aren't cut by it.
 */
const MOST_FOUND = 64

/**
 * An emoji is found when each word asked for begins some word of its label, in whatever order: “fa
 * ca” finds “cat face”, while “at” doesn't find “cat”. `asked` must be in lower case already, as
 * only the label is lowered here.
 */
function emojiNamed(emoji: readonly Emoji[], asked: string): Emoji[] {
  const words = asked.split(/\s+/).filter(Boolean)
  // `every` is true for an empty list, so without this an empty search would match the whole set.
  if (!words.length) return []
  const isFound = ({ label }: Emoji) => {
    // Splits at whatever is neither a letter nor a number in any script, so “T-shirt” gives “t”
    // and “shirt”. Empty pieces at the ends do no harm, as no word asked for can begin them.
    const own = label.toLowerCase().split(/[^\p{L}\p{N}]+/u)
    return words.every((word) => own.some((each) => each.startsWith(word)))
  }
  // The cut comes after the filter and keeps the set's own order: of 100 matches the first 64 are
  // shown, with no ranking by how well they fit.
  return emoji.filter(isFound).slice(0, MOST_FOUND)
}
