/*
 * Draws the icon of an activity row and the second line of a turn's row. `EntryIcon` gives turns
 * the chat icon and hands actions to `ActionIcon`, which chooses by kind and, for files and
 * folders, by the logged name. Icons that need a lookup, such as an app's, are components of their
 * own, so their hooks run only for rows that show them. Each lookup has a plain fallback.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { AppWindow, CircleAlert, Copy, FolderInput, Settings2, Sparkles, Trash2 } from 'lucide-react'
import { cn } from '../../kit/tools/cn.ts'
import { FileTypeIcon } from '../../common/file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../kit/icons/folder-glyph.tsx'
import { Favicon } from '../../common/links/site-icon.tsx'
import { ModelMakerIcon } from '../../common/models/maker-icon/model-maker-icon.tsx'
import { AIProviderIcon } from '../../common/providers/ai-provider-icon.tsx'
import { useChildTask } from '../../common/chats/tasks-query.ts'
import { useNamedApps } from '../apps/apps-by-slug.ts'
import { KnownAppIcon } from '../apps/known-app-icon.tsx'
import { PlaceIcon } from '../../common/screen-names/place-icon.tsx'
import type { Entry } from './timeline/timeline.ts'
import type { TurnParts } from './timeline/turn-row.ts'

const LIST_SIZE = 'size-4'

export const EntryIcon = ({ className, entry }: { className?: string; entry: Entry }) =>
  entry.kind === 'turn' ? (
    <PlaceIcon className={cn(LIST_SIZE, className)} place="chat" />
  ) : (
    <ActionIcon action={entry.action} className={className} />
  )

/**
 * The switch has no default: each kind of action needs a case of its own that returns an icon.
 */
export function ActionIcon({ action, className }: { action: PersonAction; className?: string }) {
  const size = cn(LIST_SIZE, className)
  switch (action.kind) {
    case 'page':
      return <Favicon className={size} hasTooltip={false} url={action.url} />
    case 'folder':
    case 'new-folder':
      return <SystemFolderIcon className={size} />
    case 'file':
    case 'open-with':
    case 'edit':
    case 'download':
      return <FileTypeIcon className={size} fileName={fileNameOf(action.path)} />
    case 'rename':
      return <NamedIcon className={size} name={action.to} />
    case 'move':
    case 'copy': {
      // A single item gets the icon of its own type. Several items, or an empty list of names, get
      // the general icon for moving or copying.
      const [name, ...others] = action.names
      if (name !== undefined && !others.length) return <NamedIcon className={size} name={name} />
      return action.kind === 'move' ? <FolderInput className={size} /> : <Copy className={size} />
    }
    case 'trash': {
      // Works like moving and copying, but with full paths. `NamedIcon` looks only at the end of
      // the name, so a path does as well as a bare name.
      const [path, ...others] = action.paths
      return path !== undefined && !others.length ? <NamedIcon className={size} name={path} /> : <Trash2 className={size} />
    }
    case 'permission':
      // A permission concerns either a path or an app. Without a path the app's icon is shown, and
      // if the app's name is missing too, the empty name leads `AppMark` to look for an app like
      // any other name.
      return action.path === undefined ? (
        <AppMark className={size} name={action.app ?? ''} />
      ) : (
        <NamedIcon className={size} name={action.path} />
      )
    case 'app':
      return <AppMark className={size} name={action.name} />
    case 'chat':
      return <PlaceIcon className={size} place="chat" />
    case 'update':
      return <Sparkles className={size} />
    case 'setting':
      return <Settings2 className={size} />
    case 'error':
    case 'capped':
      return <CircleAlert className={size} />
    case 'screen':
      return <AppWindow className={size} />
  }
}

/** Feedback shows a file as "a .pdf file". */
const fileNameOf = (name: string) => name.replace(/^a (\.[a-z\d]+) file$/i, 'file$1')

/** Only the name is known. One with an extension is taken for a file, since folders seldom have one. */
function NamedIcon({ className, name }: { className: string; name: string }) {
  // Rewritten first, because "a .pdf file" doesn't end in an extension: it becomes "file.pdf",
  // which passes the test below.
  const fileName = fileNameOf(name)
  // The character before the dot must not be a dot or a slash, so "/a/b.pdf" counts as a file
  // while "/a/.env" gets the folder icon. Extensions may have 1 to 10 letters or digits.
  return /[^./\\]\.[a-z\d]{1,10}$/i.test(fileName) ? (
    <FileTypeIcon className={className} fileName={fileName} />
  ) : (
    <SystemFolderIcon className={className} />
  )
}

/** The log keeps only the app's name. */
function AppMark({ className, name }: { className: string; name: string }) {
  // The logged name may be either the app's title or its `name`, so both are compared. An app that
  // isn't found gets the general apps icon.
  const app = useNamedApps().find((known) => known.title === name || known.name === name)
  return app ? <KnownAppIcon className={className} slug={app.slug} /> : <PlaceIcon className={className} place="apps" />
}

/** The logo of a model's maker, if it is known. */
function MakerMark({ className = 'size-3', maker }: { className?: string; maker: string | undefined }) {
  if (maker === undefined) return null
  // Our own models are checked first, since their logo comes from the provider icons and not from
  // those of model makers.
  if (maker === OUR_MODELS.author) return <AIProviderIcon className={cn('shrink-0', className)} colored type={OUR_MODELS.providerType} />
  return <ModelMakerIcon author={maker} className={className} />
}

/** The second line of a turn's row. */
export function TurnContext({ parts: { did, maker, model, requests, task } }: { parts: TurnParts }) {
  // Each part brings its own trailing dot, so leaving out `did` or `model` leaves no stray
  // separator. Only the request count may not shrink; the other texts are cut off when space is
  // short.
  return (
    <span className="flex min-w-0 items-center gap-1">
      {did && <span className="truncate">{task ? <WorkedOn {...task} otherwise={did} /> : did} ·</span>}
      {model && (
        <>
          <MakerMark maker={maker} />
          <span className="truncate">{model} ·</span>
        </>
      )}
      <span className="shrink-0">{requests}</span>
    </span>
  )
}

/** Tells the tasks of a chat apart, of which several are often at work at once. */
function WorkedOn({ chat, otherwise, sessionId }: { chat: string; otherwise: string; sessionId: string }) {
  // The title comes from a lookup by chat and session. While it gives no task, the general wording
  // from `did` is shown.
  const task = useChildTask(chat, sessionId)
  return task ? `Worked on “${task.title}”` : otherwise
}
