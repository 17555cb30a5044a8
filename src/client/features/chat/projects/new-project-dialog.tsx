import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useDeferredValue, useId, useState } from 'react'
import { foldCase } from '@tesselwick/shared/folder-names.ts'
import { nameProblem } from '@tesselwick/shared/project-names.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { createProject } from './state/project-actions.ts'
import { projectColor, unusedColor } from './state/project-colors.ts'
import { inUse, useProjects, type ListedProject } from './state/projects-query.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { wordsOf } from '@tesselwick/shared/word-ranges.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Checkbox } from '../../../kit/ui/checkbox.tsx'
import { Dialog, DialogBody, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Label } from '../../../kit/ui/label.tsx'
import { InstructionsAsTheyAre } from './instructions-as-they-are.tsx'
import { MarkPicker } from './mark/mark-picker.tsx'
import { ProjectMark, type MarkedProject } from './mark/project-mark.tsx'
import type { NewProjectAsked } from './project-modals.ts'

type NewProjectDialogProps = {
  asked: NewProjectAsked | null
  onClose: () => void
  /** Assigns the new project to the chat or draft that it was created for, or opens it. */
  onMade: (project: ListedProject, asked: NewProjectAsked) => void
}

export const NewProjectDialog = ({ asked, onClose, onMade }: NewProjectDialogProps) => (
  <Dialog onOpenChange={(open) => !open && onClose()} open={asked !== null}>
    {asked && (
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>New project</DialogTitle>
        </DialogHeader>
        <NewProjectForm asked={asked} onClose={onClose} onMade={(project) => onMade(project, asked)} />
      </DialogContent>
    )}
  </Dialog>
)

type Mark = Pick<MarkedProject, 'color' | 'emoji' | 'icon'>

const MOST_OFFERED = 5
const NONE: ChatListRow[] = []

/** Chats without a project whose title or first message contains a word of the name. */
function chatsFor(name: string, chats: readonly ChatListRow[], except: ChatId | undefined): ChatListRow[] {
  const words = wordsOf(name).filter((word) => word.length > 2)
  if (!words.length) return []
  const fits = ({ archived, firstAsk, id, isBlank, project, title }: ChatListRow) => {
    if (project !== undefined || archived || isBlank || id === except) return false
    const text = `${title}\n${firstAsk ?? ''}`.toLowerCase()
    return words.some((word) => text.includes(word))
  }
  return chats.filter(fits).slice(0, MOST_OFFERED)
}

function NewProjectForm({
  asked,
  onClose,
  onMade,
}: {
  asked: NewProjectAsked
  onClose: () => void
  onMade: (made: ListedProject) => void
}) {
  const client = useQueryClient()
  const projects = useProjects()
  const { data: chats = NONE } = useQuery(chatListOptions)
  const [name, setName] = useState(asked.name)
  const [mark, setMark] = useState<Mark>({})
  const [color] = useState(() => unusedColor(inUse(projects)))
  const [ticked, setTicked] = useState<ReadonlySet<ChatId>>(new Set())
  const [failure, setFailure] = useState<string>()
  const [isMaking, setMaking] = useState(false)
  const [wasAsked, setWasAsked] = useState(false)
  const field = useId()

  const problem = nameProblem(
    name,
    // The name of a retired project is allowed, because that project is then restored.
    inUse(projects).map((project) => project.name),
  )
  // A restored project keeps its icon.
  const returning = projects.find((project) => project.retired && foldCase(project.name) === foldCase(name.trim()))
  const look: Mark = { color: returning ? projectColor(returning) : color, emoji: returning?.emoji, icon: returning?.icon, ...mark }
  const shown = name.trim() || wasAsked ? (problem ?? failure) : undefined
  const offered = chatsFor(useDeferredValue(name), chats, asked.chat)

  async function make() {
    setWasAsked(true)
    if (problem || isMaking) return
    setMaking(true)
    try {
      const filed = offered.filter(({ id }) => ticked.has(id)).map(({ id }) => id)
      onMade(await createProject(client, { name, ...look }, filed))
      onClose()
    } catch (cause) {
      setFailure(`Couldn’t make the project. ${reasonOf(cause) ?? ''}`.trim())
      setMaking(false)
    }
  }

  return (
    <form
      className="contents"
      onSubmit={(event) => {
        event.preventDefault()
        void make()
      }}
    >
      <DialogBody className="grid grid-cols-1 gap-4">
        <div className="grid gap-1.5">
          <Label htmlFor={field}>Name</Label>
          <div className="flex items-center gap-2">
            <MarkPicker onPick={(change) => setMark((before) => ({ ...before, ...change }))} project={{ ...look, name }}>
              <button aria-label="Choose an icon" className="rounded-lg hover:opacity-85" type="button">
                <ProjectMark project={{ ...look, name }} size="rail" />
              </button>
            </MarkPicker>
            <Input
              aria-describedby={shown ? `${field}-problem` : undefined}
              aria-invalid={shown !== undefined}
              autoFocus
              id={field}
              onChange={({ target }) => {
                setName(target.value)
                setFailure(undefined)
              }}
              value={name}
            />
          </div>
          {shown && (
            <p className="text-xs text-destructive-ink" id={`${field}-problem`} role="alert">
              {shown}
            </p>
          )}
        </div>
        {returning && !problem && <Returning project={returning} />}
        {offered.length > 0 && (
          <fieldset className="grid min-w-0 grid-cols-1 gap-1">
            <legend className="pb-1 text-sm font-medium">File these chats here too</legend>
            {offered.map(({ id, title }) => (
              <Label className="flex min-w-0 items-center gap-2 py-0.5 font-normal" key={id}>
                <Checkbox
                  checked={ticked.has(id)}
                  onCheckedChange={() => setTicked((before) => new Set(before.symmetricDifference(new Set([id]))))}
                />
                <span className="truncate" dir="auto">
                  {title}
                </span>
              </Label>
            ))}
          </fieldset>
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose} type="button" variant="outline">
          Cancel
        </Button>
        <Button disabled={isMaking} type="submit" variant="brand">
          {returning ? 'Bring it back' : 'Make project'}
        </Button>
      </DialogFooter>
    </form>
  )
}

/** Says that a deleted project has this name, and what its chats would follow again. */
const Returning = ({ project: { instructions, name } }: { project: ListedProject }) => (
  <div className="grid min-w-0 gap-1.5 text-sm" role="status">
    <p>
      You deleted a project called “{name}”. This brings it back{instructions ? ', with its instructions:' : '.'}
    </p>
    {instructions && <InstructionsAsTheyAre>{instructions}</InstructionsAsTheyAre>}
  </div>
)
