/*
 * Draws the parts that the icon picker is built from: the colours, the grids of icons and emoji,
 * the row of suggestions and the titled sections around them. None of them remembers a selection.
 * What is chosen comes in as a prop, and a click is reported through onPick with the colour, icon
 * name or emoji.
 */
import { useId, type ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { PROJECT_COLORS, projectTint, type ProjectColor } from '../state/project-colors.ts'
import type { ProjectIcon } from '../state/project-icons.ts'
import type { Emoji } from './emoji-set.ts'

/**
 * RelatedRow cuts its suggestions to 8 to fill exactly one row of this grid, so the two numbers
 * must change together.
 */
const GRID = 'grid grid-cols-8'
/**
 * The cell's size matches the fixed h-9 of RelatedRow; a taller cell would spill out of that row.
 */
const CELL = 'grid size-9 place-items-center rounded-md text-[20px] leading-none hover:bg-accent focus-visible:bg-accent'

/**
 * Each swatch sets its own tint, so it shows its colour whatever the tint around it. The chosen
 * one has a ring and doesn't grow on hover.
 */
export const ColorRow = ({ color, onPick }: { color: ProjectColor; onPick: (color: ProjectColor) => void }) => (
  <div aria-label="Color" className={GRID} role="group">
    {PROJECT_COLORS.map((each) => (
      <button
        aria-label={`Color ${each}`}
        aria-pressed={each === color}
        className="group grid h-8 w-9 place-items-center"
        key={each}
        onClick={() => onPick(each)}
        type="button"
      >
        <span
          className={cn(
            'tint size-5 rounded-full bg-tint transition-transform group-hover:scale-115 motion-reduce:transition-none',
            each === color && 'ring-2 ring-tint ring-offset-2 ring-offset-popover group-hover:scale-100',
          )}
          style={projectTint(each)}
        />
      </button>
    ))}
  </div>
)

/** A group of icons whose heading stays visible while they scroll. */
export function IconSection({ children, label }: { children: ReactNode; label: string }) {
  // Several sections are on screen at once, so each heading needs an id of its own for its section
  // to point to.
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <h3 className="sticky top-0 z-1 bg-popover px-2 pt-3 pb-1 text-xs font-medium text-muted-foreground" id={id}>
        {label}
      </h3>
      {children}
    </section>
  )
}

/**
 * Without `chosen`, no icon is marked as pressed.
 */
type IconCellsProps = { icons: readonly ProjectIcon[]; chosen?: string; onPick: (name: string) => void }

export const IconCells = ({ chosen, icons, onPick }: IconCellsProps) => (
  <div className={GRID}>
    {icons.map(({ icon: Icon, name }) => {
      // Only the label loses its hyphens: "paper-plane" is read as "paper plane", but onPick still
      // gets "paper-plane".
      const label = name.replaceAll('-', ' ')
      return (
        <button
          aria-label={label}
          aria-pressed={name === chosen}
          className={cn(CELL, name === chosen && 'bg-tint-surface text-tint-ink')}
          key={name}
          onClick={() => onPick(name)}
          title={label}
          type="button"
        >
          <Icon className="fill-current [fill-opacity:0.22]" size={20} />
        </button>
      )
    })}
  </div>
)

/**
 * The emoji itself is the key, so the list must not hold the same one twice.
 */
export const Cells = ({ emoji, onPick }: { emoji: readonly Emoji[]; onPick: (unicode: string) => void }) => (
  <div className={GRID}>
    {emoji.map(({ label, unicode }) => (
      <button aria-label={label} className={CELL} key={unicode} onClick={() => onPick(unicode)} title={label} type="button">
        {unicode}
      </button>
    ))}
  </div>
)

/** The emoji that fit the project's name. The row has its full height from the start, so that nothing below it moves when they arrive. */
export const RelatedRow = ({ onPick, suggestions }: { suggestions?: readonly Emoji[]; onPick: (unicode: string) => void }) => (
  <div className="h-9">
    {suggestions?.length === 0 && <p className="px-2 text-sm leading-9 text-muted-foreground">No suggestions.</p>}
    {suggestions && suggestions.length > 0 && (
      <div className="animate-in duration-200 fade-in motion-reduce:animate-none" key={suggestions.map(({ unicode }) => unicode).join('')}>
        <Cells emoji={suggestions.slice(0, 8)} onPick={onPick} />
      </div>
    )}
  </div>
)
