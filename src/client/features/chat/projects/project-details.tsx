import { useQueryClient } from '@tanstack/react-query'
import { useStore } from 'jotai'
import { ArrowUpRight, Copy, FolderPlus, X } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { folderOf, nameOf } from '../../../../shared/host-path.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { nameProblem } from '@tesselwick/shared/project-names.ts'
import { openSettings } from '../../../common/modals/settings-modal.ts'
import { copyFolderPath } from '../../../common/chats/copying.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FOLDER_GIVES } from '../../../common/files/folder-gives.ts'
import { changeInstructions, deleteProject, setProjectFolder, updateProject } from './state/project-actions.ts'
import { inUse, useProjects, type ListedProject } from './state/projects-query.ts'
import { saveInstructions, unsettledInstructionsAtom } from './state/unsettled-instructions.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { putOff } from '../../../common/base/put-off.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { DictatedTextarea } from '../dictation/dictated-textarea.tsx'
import { useDictatedText } from '../dictation/use-dictated-text.ts'
import { FolderTrail } from '../../../common/files/trail/folder-trail.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Label } from '../../../kit/ui/label.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { InstructionsAsTheyAre } from './instructions-as-they-are.tsx'
import { MarkPicker } from './mark/mark-picker.tsx'
import { ProjectMark } from './mark/project-mark.tsx'
import { SetAsideInstructions } from './set-aside-instructions.tsx'
import { PathTooltip } from '../../../common/files/trail/path-tooltip.tsx'

/** The details of a project. Changes are saved as soon as the person leaves a field. */
export function ProjectDetailsModal({ onClose, projectId }: { projectId?: string; onClose: () => void }) {
  const project = useProjects().find(({ id, retired }) => id === projectId && !retired)
  // The dialog closes by itself if the project is deleted or retired elsewhere.
  return (
    <Dialog onOpenChange={(open) => !open && onClose()} open={project !== undefined}>
      {project && (
        <DialogContent maxWidth="34rem">
          <DialogHeader>
            <DialogTitle>Project details</DialogTitle>
          </DialogHeader>
          <Details key={project.id} onClose={onClose} project={project} />
          <DialogCloseButton />
        </DialogContent>
      )}
    </Dialog>
  )
}

function Details({ onClose, project }: { project: ListedProject; onClose: () => void }) {
  const client = useQueryClient()
  const { openScreen } = useWindow()
  const others = inUse(useProjects()).flatMap(({ id, name }) => (id === project.id ? [] : name))
  const { id } = project
  const save = (change: Omit<Parameters<typeof updateProject>[1], 'id'>) => updateProject(client, { id, ...change })
  const openInFiles = (folder: string) => {
    onClose()
    openScreen(folderHref(folder), { newTab: true })
  }
  return (
    <DialogBody className="grid grid-cols-1 gap-5">
      <fieldset className="contents" disabled={project.unread !== undefined}>
        <div className="flex items-start gap-3">
          <MarkPicker
            onPick={(change) =>
              void save(change).catch((cause: unknown) =>
                toast.error('Couldn’t save the project', { cause, description: reasonOf(cause) || undefined }),
              )
            }
            project={project}
          >
            <button aria-label="Change the icon" className="rounded-lg hover:opacity-85" type="button">
              <ProjectMark project={project} size="lg" />
            </button>
          </MarkPicker>
          <KeptField
            className="flex-1"
            isSavedWhileTyping={false}
            label="Name"
            problemOf={(name) => nameProblem(name, others)}
            save={(name) => save({ name })}
            value={project.name}
          >
            {(field) => <Input {...field} className="text-base font-semibold" />}
          </KeptField>
        </div>
        <KeptField label="What belongs here" save={(about) => save({ about })} value={project.about ?? ''}>
          {(field) => <Input {...field} placeholder="What it’s for, in a line" />}
        </KeptField>
      </fieldset>
      {project.unread ? <Unread why={project.unread} /> : <Instructions project={project} />}
      <ProjectOwnFolder onOpenInFiles={() => openInFiles(project.folder)} path={project.folder} />
      {project.leftAt && <FormerFolders onOpenInFiles={openInFiles} paths={project.leftAt} />}
      <Folders onOpenInFiles={openInFiles} project={project} />
      <div>
        <DeleteProjectButton
          name={project.name}
          onDelete={() => {
            onClose()
            void deleteProject(client, id)
          }}
        />
      </div>
    </DialogBody>
  )
}

type FieldProps = {
  id: string
  value: string
  'aria-invalid': boolean
  'aria-describedby'?: string
  onChange: (event: { target: { value: string } }) => void
}
type KeptFieldProps = {
  /** Text that couldn't be saved when the field was last open. */
  begun?: string
  children: (field: FieldProps) => ReactNode
  className?: string
  /** Whether a pause while typing saves the text. A name waits for Enter, since each one renames the project's folder on all computers. */
  isSavedWhileTyping?: boolean
  label: string
  problemOf?: (value: string) => string | undefined
  /** Resolves to false if the text can't be saved yet. The caller then tells the person. */
  save: (value: string) => Promise<unknown>
  value: string
}

/** How long after the last key press a field is saved. */
const REST_MS = 1000

/**
 * A field without a Save button. It is saved when the person leaves it, when the dialog closes, and usually when typing pauses. An unchanged field
 * follows changes to the project.
 */
function KeptField({ begun, children, className, isSavedWhileTyping = true, label, problemOf, save, value }: KeptFieldProps) {
  const id = useId()
  const [typed, setTyped] = useState(begun)
  const [failure, setFailure] = useState<string>()
  const problem = typed === undefined ? undefined : (problemOf?.(typed) ?? failure)
  const isOpen = useRef(true)
  /** The text that is being saved. It isn't saved again meanwhile, since another program may just have changed the project. */
  const saving = useRef<string>(undefined)
  function showFailure(cause: unknown) {
    if (isOpen.current) setFailure(`Couldn’t save the project. ${reasonOf(cause) ?? ''}`.trim())
    else toast.error('Couldn’t save the project', { cause, description: reasonOf(cause) || undefined })
  }
  async function keep() {
    if (typed === undefined || typed === saving.current) return
    // While another text is being saved, the old one is a change too.
    if (typed === value && saving.current === undefined) return setTyped(undefined)
    if (problemOf?.(typed)) return
    saving.current = typed
    try {
      // Drawn at once, so that no key press finds the saved text as one to save.
      if ((await save(typed)) !== false) flushSync(() => setTyped((now) => (now === typed ? undefined : now)))
    } catch (cause) {
      showFailure(cause)
    }
    if (saving.current === typed) saving.current = undefined
  }
  const keepAsItStands = useEffectEvent(keep)
  useEffect(() => {
    if (typed === undefined) return undefined
    // If the app quits, it waits until the text is saved.
    return isSavedWhileTyping ? putOff(() => keepAsItStands(), REST_MS) : api?.onLeaving(() => keepAsItStands())
  }, [isSavedWhileTyping, typed])
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
      void keepAsItStands()
    }
  }, [])
  return (
    <div
      className={cn('grid gap-1.5', className)}
      onBlur={() => void keep()}
      onKeyDown={({ key, nativeEvent }) => {
        if (!isSavedWhileTyping && key === 'Enter' && !nativeEvent.isComposing) void keep()
      }}
    >
      <Label htmlFor={id}>{label}</Label>
      {children({
        id,
        value: typed ?? value,
        'aria-invalid': problem !== undefined,
        'aria-describedby': problem && `${id}-problem`,
        onChange({ target }) {
          setFailure(undefined)
          setTyped(target.value)
        },
      })}
      {problem && (
        <p className="text-xs text-destructive-ink" id={`${id}-problem`} role="alert">
          {problem}
        </p>
      )}
    </div>
  )
}

function InstructionsText({ onChange, projectId, ...field }: FieldProps & { projectId: string }) {
  const client = useQueryClient()
  const dictation = useDictatedText({
    changeStored: (change) => changeInstructions(client, projectId, change),
    surface: 'project-instructions',
    onChange: (value) => onChange({ target: { value } }),
    value: field.value,
  })
  return (
    <DictatedTextarea
      {...field}
      aria-invalid={false}
      className="max-h-80 min-h-28"
      dictation={dictation}
      onChange={onChange}
      placeholder="What every chat here should know and follow"
    />
  )
}

/** The instructions are in a file that others write too. Nobody's text is overwritten without the person seeing it. */
function Instructions({ project }: { project: ListedProject }) {
  const client = useQueryClient()
  const standing = project.instructions ?? ''
  const store = useStore()
  const [left] = useState(() => store.get(unsettledInstructionsAtom)[project.id])
  /** The content of the file when the person began to write. */
  const began = useRef(left?.began)
  const [theirs, setTheirs] = useState(left?.theirs)
  const [round, setRound] = useState(0)
  async function save(now: string, was = began.current) {
    // The person has chosen the other version.
    if (was === undefined) return true
    const instead = await saveInstructions({ client, now, projectId: project.id, store, was })
    setTheirs(instead)
    if (instead !== undefined) return false
    began.current = now.trim()
    return true
  }
  const mine = useRef(left?.words ?? '')
  return (
    <div className="grid gap-2">
      <KeptField begun={round ? undefined : left?.words} key={round} label="Instructions" save={(words) => save(words)} value={standing}>
        {({ onChange, ...field }) => (
          <InstructionsText
            {...field}
            projectId={project.id}
            onChange={(event) => {
              if (field.value === standing) began.current = standing
              mine.current = event.target.value
              onChange(event)
            }}
          />
        )}
      </KeptField>
      {theirs !== undefined && (
        <div className="flex flex-wrap items-center gap-2 text-sm" role="status">
          <span className="flex-1">These were {theirs ? 'changed' : 'removed'} elsewhere while you wrote.</span>
          <Button onClick={() => void save(mine.current, theirs).catch(() => {})} size="sm">
            Keep mine
          </Button>
          <Button
            onClick={() => {
              began.current = undefined
              store.set(unsettledInstructionsAtom, ({ [project.id]: _mine, ...others }) => others)
              setTheirs(undefined)
              setRound(round + 1)
            }}
            size="sm"
            variant="ghost"
          >
            Use theirs
          </Button>
          {theirs && <InstructionsAsTheyAre>{theirs}</InstructionsAsTheyAre>}
        </div>
      )}
      {theirs === undefined && <SetAsideInstructions onUse={(words) => save(words, standing)} project={project} />}
    </div>
  )
}

/** Shown in place of instructions that are there but can't be read. */
const Unread = ({ why }: { why: NonNullable<ListedProject['unread']> }) => (
  <section className="grid gap-1.5">
    <h3 className="text-sm font-medium">Instructions</h3>
    <p className="text-sm text-muted-foreground" role="status">
      {why === 'closed'
        ? 'Tesselwick isn’t allowed to read this project’s files. Allow that in their permissions to change it.'
        : 'This project’s files can’t be read right now. If a cloud service keeps them online, connect to the internet.'}{' '}
      Its chats go on with what they last read.
    </p>
  </section>
)

/** The folders on this computer that the project's chats can use. */
function Folders({ onOpenInFiles, project }: { onOpenInFiles: (path: string) => void; project: ListedProject }) {
  const { folders = [], hasUnknownFolders = false, id } = project
  const client = useQueryClient()
  const takeOut = (path: string) => void setProjectFolder(client, id, path, false)
  async function add() {
    try {
      const picked = await rpcClient.utils.showFolderPicker.call({
        buttonLabel: 'Add',
        message: `Choose a folder. The project’s chats can ${FOLDER_GIVES}.`,
      })
      if (picked) await setProjectFolder(client, id, picked.path, true)
    } catch (cause) {
      toast.error('Couldn’t choose a folder', { cause, description: reasonOf(cause) || undefined })
    }
  }
  return (
    <section aria-labelledby={`${id}-folders`} className="grid grid-cols-1 gap-1.5">
      <h3 className="text-sm font-medium" id={`${id}-folders`}>
        Other folders
      </h3>
      <p className="text-xs text-muted-foreground">The project’s chats can {FOLDER_GIVES}.</p>
      {folders.map(({ isClosed, isMissing, path }) => (
        <div className={cn('flex items-center gap-2 text-sm', (isClosed || isMissing) && 'text-muted-foreground')} key={path}>
          <FolderRow onOpen={isMissing ? undefined : () => onOpenInFiles(path)} onTakeOut={() => takeOut(path)} path={path}>
            <span className="max-w-3/4 shrink-0 truncate">{nameOf(path)}</span>
            <span className="min-w-0 truncate text-xs text-muted-foreground">
              {isMissing ? 'Not available right now' : isClosed ? 'You don’t have permission to open it' : folderOf(path)}
            </span>
          </FolderRow>
          <Button aria-label={`Remove ${path}`} onClick={() => takeOut(path)} size="icon-sm" variant="ghost">
            <X size={14} />
          </Button>
        </div>
      ))}
      {hasUnknownFolders ? (
        <div className="grid justify-items-start gap-1.5 text-sm" role="alert">
          <p>Couldn’t read your permissions on this computer, so chats can’t use the project’s folders.</p>
          <Button onClick={() => openSettings({ kind: 'page', tab: 'Permissions' })} size="sm">
            Open Permissions
          </Button>
        </div>
      ) : (
        <Button className="justify-self-start" onClick={() => void add()} size="sm">
          <FolderPlus size={14} />
          Add folder…
        </Button>
      )}
    </section>
  )
}

type FolderRowProps = {
  children: ReactNode
  /** Undefined for a missing folder. */
  onOpen?: () => void
  onTakeOut?: () => void
  path: string
}

/** A folder that opens in Files when clicked. Its menu has further actions. */
const FolderRow = ({ children, onOpen, onTakeOut, path }: FolderRowProps) => (
  <ContextMenu>
    <PathTooltip path={path}>
      <ContextMenuTrigger asChild>
        <button
          className="flex min-w-0 flex-1 items-baseline gap-2 text-left text-sm enabled:hover:underline"
          disabled={!onOpen}
          onClick={onOpen}
          type="button"
        >
          {children}
        </button>
      </ContextMenuTrigger>
    </PathTooltip>
    <ContextMenuContent>
      {onOpen && (
        <ContextMenuItem onSelect={onOpen}>
          <ArrowUpRight />
          Open in Files
        </ContextMenuItem>
      )}
      <ContextMenuItem onSelect={() => void copyFolderPath(path)}>
        <Copy />
        Copy path
      </ContextMenuItem>
      {onTakeOut && (
        <ContextMenuItem onSelect={onTakeOut} variant="destructive">
          <X />
          Remove
        </ContextMenuItem>
      )}
    </ContextMenuContent>
  </ContextMenu>
)

/** Where files are that nobody would find in the project's own folder. */
const FormerFolders = ({ onOpenInFiles, paths }: { paths: readonly string[]; onOpenInFiles: (path: string) => void }) => (
  <section className="grid grid-cols-1 gap-1.5">
    <p className="text-sm">The project was renamed while another computer changed it. What it changed is in the former folder:</p>
    {paths.map((path) => (
      <FolderRow key={path} onOpen={() => onOpenInFiles(path)} path={path}>
        {nameOf(path)}
      </FolderRow>
    ))}
  </section>
)

const ProjectOwnFolder = ({ onOpenInFiles, path }: { path: string; onOpenInFiles: () => void }) => (
  <section className="grid grid-cols-1 gap-1.5">
    <h3 className="text-sm font-medium">Project folder</h3>
    <FolderRow onOpen={onOpenInFiles} path={path}>
      <FolderTrail className="min-w-0" path={path} wrap />
    </FolderRow>
    <p className="text-xs text-muted-foreground">Its instructions are saved here, along with anything else you keep for it.</p>
    <Button className="justify-self-start" onClick={onOpenInFiles} size="sm">
      Open in Files
      <ArrowUpRight size={14} />
    </Button>
  </section>
)

const DeleteProjectButton = ({ name, onDelete }: { name: string; onDelete: () => void }) => (
  <ConfirmDialog
    action="Delete"
    description={`Your chats will stay. They just won’t be filed under “${name}” anymore.`}
    onConfirm={onDelete}
    title={`Delete “${name}”?`}
    trigger={
      // Its words line up with the rest, not its edge.
      <Button className="-ml-3 text-destructive-ink hover:text-destructive-ink" size="sm" variant="ghost">
        Delete project
      </Button>
    }
    variant="destructive"
  />
)
