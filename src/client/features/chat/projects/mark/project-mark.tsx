import { cn } from '../../../../kit/tools/cn.ts'
import { projectColor, projectTint } from '../state/project-colors.ts'
import { projectIcon } from '../state/project-icons.ts'

/** What a project's icon is drawn from. */
export type MarkedProject = { name: string; color?: string; emoji?: string; icon?: string; id?: string }

const SIZES = {
  sm: { tile: 'size-3.5 rounded-[4px] text-[9px]', icon: 9 },
  md: { tile: 'size-4 rounded-[5px] text-[10px]', icon: 10 },
  /** For the white background above a new chat. */
  room: { tile: 'size-12 rounded-lg text-[22px]', icon: 22 },
  rail: { tile: 'size-8 rounded-md text-sm', icon: 18 },
  lg: { tile: 'size-11 rounded-lg text-[22px]', icon: 27 },
}
type Size = keyof typeof SIZES
type MarkProps = { project: MarkedProject; size?: Size; plain?: boolean }
/** `title` is for places where the tile stands without its name. */
type TileProps = MarkProps & { className?: string; title?: string }

/** A project's tile. `plain` is for places that already have the project's colour as background. */
export const ProjectMark = ({ className, plain, project, size = 'md', title }: TileProps) => (
  <span
    aria-hidden
    className={cn(
      'tint grid shrink-0 place-items-center select-none',
      SIZES[size].tile,
      // After the size of the text, which would take its place.
      'leading-none',
      !plain && 'bg-tint-surface',
      className,
    )}
    data-slot="project-mark"
    style={projectTint(projectColor(project))}
    title={title}
  >
    <ProjectFace plain={plain} project={project} size={size} />
  </span>
)

const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** The content of the tile: the icon, the emoji, or the first letter of the name. */
function ProjectFace({ plain, project: { emoji, icon, name }, size = 'md' }: MarkProps) {
  const known = projectIcon(icon)
  if (known) {
    const { icon: Icon } = known
    return <Icon className="fill-current text-tint-ink [fill-opacity:0.22]" size={plain ? SIZES[size].icon / 0.62 : SIZES[size].icon} />
  }
  if (emoji) return <span>{emoji}</span>
  const [first] = graphemes.segment(name.trim())
  return <span className="font-semibold text-tint-ink">{first?.segment.toUpperCase() ?? '?'}</span>
}

type PillProps = {
  project: MarkedProject
  /** For a project that is only suggested. */
  quiet?: boolean
  /** Shows the name only on hover. With `narrow`, that applies only where there is little room. */
  compact?: boolean | 'narrow'
}

/** A project within a line of text, no taller than the line. */
export const ProjectPill = ({ compact, project, quiet }: PillProps) => (
  <span
    className={cn(
      'tint inline-flex h-5 max-w-32 min-w-0 items-center gap-1 rounded-full text-xs',
      quiet ? 'bg-tint-surface/40 px-2 text-tint-ink' : 'bg-tint-surface px-1.5 text-foreground',
    )}
    data-slot="project-pill"
    style={projectTint(projectColor(project))}
    title={compact ? project.name : undefined}
  >
    {project.emoji && !projectIcon(project.icon) ? (
      <span className="text-[11px] leading-none">{project.emoji}</span>
    ) : (
      <ProjectMark plain project={project} size="sm" />
    )}
    <span className={cn('truncate', compact === 'narrow' && '@max-xs:hidden')}>{project.name}</span>
  </span>
)
