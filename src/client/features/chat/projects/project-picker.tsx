import { Check, Plus } from 'lucide-react'
import { useState, type ComponentProps, type ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { fuzzyMatch } from '../../../kit/find/fuzzy-match.ts'
import { inUse, useProjects, type ListedProject } from './state/projects-query.ts'
import { Command, CommandInput, CommandItem, CommandList } from '../../../kit/ui/command.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { ProjectMark } from './mark/project-mark.tsx'

type PickListProps = {
  projects: readonly ListedProject[]
  chosen: ReadonlySet<string>
  onToggle: (id: string) => void
  /** Called with the typed text, which may be empty. */
  onNew: (name: string) => void
}
type ProjectPickerProps = Omit<PickListProps, 'projects'> & {
  align?: 'start' | 'center' | 'end'
  /** The trigger. */
  children: ReactNode
  open?: boolean
  onOpenChange?: (open: boolean) => void
}

/** The picker used everywhere to assign something to a project. */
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

/** Includes a retired project only if it is selected, so that it can be removed. */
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

/** Search only by name, because the id may contain a name that the project no longer has. */
const namesOf = ({ name }: ListedProject) => [name]

/** The last entry of the list, which is shown for any search. Its value contains a space, so that it can't be a project's id. */
const PickListAction = ({ label, onSelect }: { label: string; onSelect: () => void }) => (
  <CommandItem className="border-t border-border first:border-t-0" onSelect={onSelect} value="new project">
    <Plus size={14} />
    <span className="min-w-0 flex-1 truncate">{label}</span>
  </CommandItem>
)

/** The picker's trigger where no project is set. */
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
