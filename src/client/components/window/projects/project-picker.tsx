import { Check, Plus } from 'lucide-react'
import { useState, type ComponentProps, type ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'
import { fuzzyMatch } from '../../../lib/fuzzy-match.ts'
import { inUse, useProjects, type ListedProject } from '../../../lib/projects/projects-query.ts'
import { Command, CommandInput, CommandItem, CommandList } from '../../ui/command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'
import { ProjectMark } from './mark/project-mark.tsx'

type PickListProps = {
  projects: readonly ListedProject[]
  /** The ids of what is on. */
  chosen: ReadonlySet<string>
  onToggle: (id: string) => void
  /** Handed what was typed, which may be nothing. */
  onNew: (name: string) => void
}
type ProjectPickerProps = Omit<PickListProps, 'projects'> & {
  align?: 'start' | 'center' | 'end'
  /** What opens it. */
  children: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

/** The one way in which anything is filed under a project. */
export function ProjectPicker({ align = 'start', children, onNew, onOpenChange, onToggle, open, ...list }: ProjectPickerProps) {
  const [ownOpen, setOwnOpen] = useState(false)
  const change = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  return (
    <Popover onOpenChange={change} open={open ?? ownOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent align={align} aria-label="Project" className="w-60 p-0" onContextMenu={(event) => event.stopPropagation()}>
        <ChosenPickList
          {...list}
          onNew={(name) => {
            change(false)
            onNew(name)
          }}
          onToggle={(id) => {
            onToggle(id)
            change(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

/** A retired project is there only to be taken off again. */
function ChosenPickList(props: Omit<PickListProps, 'projects'>) {
  const projects = useProjects()
  const live = inUse(projects)
  return <ProjectPickList {...props} projects={[...live, ...projects.filter(({ id, retired }) => retired && props.chosen.has(id))]} />
}

function ProjectPickList({ chosen, onNew, onToggle, projects }: PickListProps) {
  const [search, setSearch] = useState('')
  const words = search.trim()
  const found = words ? fuzzyMatch(projects, namesOf, words).map(({ item }) => item) : projects
  return (
    <Command label="Find or make a project" loop shouldFilter={false}>
      <CommandInput autoFocus onValueChange={setSearch} placeholder="Find or make a project" value={search} />
      <CommandList className="p-1">
        {found.map((project) => {
          const isOn = chosen.has(project.id)
          return (
            <CommandItem
              aria-checked={isOn}
              className={cn(project.retired && 'opacity-60')}
              key={project.id}
              onSelect={() => onToggle(project.id)}
              value={project.id}
            >
              <ProjectMark project={project} />
              <span className="min-w-0 flex-1 truncate">{project.name}</span>
              {isOn && <Check size={14} />}
            </CommandItem>
          )
        })}
        <PickListAction label={words ? `New project “${words}”…` : 'New project…'} onSelect={() => onNew(words)} />
      </CommandList>
    </Command>
  )
}

/** An id may tell a name that the project no longer has. */
const namesOf = ({ name }: ListedProject) => [name]

/** The one action at the foot of the list, whatever is searched for. A project's id has no blank. */
const PickListAction = ({ label, onSelect }: { label: string; onSelect: () => void }) => (
  <CommandItem className="border-t border-border first:border-t-0" onSelect={onSelect} value="new project">
    <Plus size={14} />
    <span className="min-w-0 flex-1 truncate">{label}</span>
  </CommandItem>
)

/** Stands where a project would be. It takes the place of the picker's trigger. */
export const AddProjectChip = ({ className, ...props }: ComponentProps<'button'>) => (
  <button
    type="button"
    {...props}
    className={cn(
      'inline-flex h-5 items-center gap-1 rounded-full border border-dashed border-border px-1.5 text-xs text-muted-foreground hover:bg-accent hover:text-foreground aria-expanded:bg-accent aria-expanded:text-foreground',
      className,
    )}
  >
    <Plus size={11} />
    Project
  </button>
)
