import { formatNumber } from '../../../../kit/tools/format-number.ts'
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { ArrowRight, Undo2 } from 'lucide-react'
import { Fragment, type ReactNode, useContext, useState } from 'react'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { getComputerThumbnailUrl } from '../../../../../shared/app-files.ts'
import { folderOf, nameOf } from '../../../../../shared/host-path.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { FileMark } from '../../../../common/file-visuals/file-mark.tsx'
import { FileSystemFolderGlyph } from '../../../../common/file-visuals/folder-glyph.tsx'
import { ThemeProviderContext } from '../../../../common/base/theme-provider.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Checkbox } from '../../../../kit/ui/checkbox.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../../kit/ui/popover.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { WindowContext } from '../../../../common/tabs/context.ts'
import { filesGoingBack, undoEach, undoDescription } from './files-going-back.ts'
import { useUndoableReplies } from './use-undoable-replies.ts'

const { fileVersions, undoableReplies, undoProgress, undoReplyFiles } = rpcClient.workspace.chats
type UndoableReply = Awaited<ReturnType<typeof undoableReplies.call>>[number]

type UndoReplyFilesProps = { chatId: string; messages: readonly Pick<TranscriptMessage, 'id'>[] }

/** The button in a reply's footer that restores the files that the reply changed, after showing which ones. */
export function UndoReplyFiles({ chatId, messages }: UndoReplyFilesProps) {
  const id = ChatIdSchema.safeParse(chatId).data
  return id && <UndoOfChat chatId={id} messages={messages} />
}

function UndoOfChat({ chatId, messages }: { chatId: ChatId; messages: UndoReplyFilesProps['messages'] }) {
  const { data = [], dataUpdatedAt, refetch } = useUndoableReplies(chatId)
  const [isOpen, setOpen] = useState(false)
  const own = new Set<string>(messages.map(({ id }) => id))
  // Several turns can share a footer. Undo the last one first, because its changes are the latest.
  const replies = data.filter(({ messageId }) => own.has(messageId)).toReversed()
  if (!replies.length) return null
  return (
    <Popover
      onOpenChange={(open) => {
        setOpen(open)
        if (open) void refetch()
      }}
      open={isOpen}
    >
      <PopoverTrigger asChild>
        <Button
          className="h-6 gap-1 px-1.5 text-xs font-normal text-muted-foreground tabular-nums hover:text-foreground"
          size="sm"
          type="button"
          variant="ghost"
        >
          <Undo2 absoluteStrokeWidth aria-hidden size={14} strokeWidth={1.5} />
          {undoDescription(filesGoingBack(replies))}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" aria-label="Undo changes to files" className="flex w-84 flex-col p-0" maxHeight="26rem">
        <Confirmation chatId={chatId} onDone={() => setOpen(false)} readAt={dataUpdatedAt} replies={replies} />
      </PopoverContent>
    </Popover>
  )
}

type ConfirmationProps = { chatId: ChatId; onDone: () => void; readAt: number; replies: readonly UndoableReply[] }

function Confirmation({ chatId, onDone, readAt, replies }: ConfirmationProps) {
  const client = useQueryClient()
  const [isUndoing, setUndoing] = useState(false)
  const [withMeanwhile, setWithMeanwhile] = useState(false)
  const { back: own, isUndone, meanwhile, stay } = filesGoingBack(replies)
  const back = withMeanwhile ? [...own, ...meanwhile] : own
  const opening = { chatId, onOpened: onDone }

  async function undo() {
    setUndoing(true)
    const undone = await undoEach(replies, {
      reasonOf,
      undo: ({ messageId }) => undoReplyFiles.call({ id: chatId, messageId, withMeanwhile }),
    }).catch((cause: unknown) => {
      toast.error('Couldn’t put the files back', { cause, description: reasonOf(cause) || undefined })
      return undefined
    })
    await Promise.all([fileVersions, undoableReplies].map((procedure) => client.invalidateQueries({ queryKey: procedure.key() })))
    setUndoing(false)
    if (!undone) return
    onDone()
    const { refused, restored, trashed } = undone
    const why = Array.from(
      Map.groupBy(refused, ({ reason }) => reason),
      ([reason, files]) => `${namesOf(files.map(({ name }) => name))}: ${reason}`,
    )
    const stays = stay.map(({ files, reason }) => `${reason}: ${namesOf(files.map(({ name }) => name))}`)
    const went = trashed.length ? `Moved ${namesOf(trashed)} to the ${osConventions().trash}` : undefined
    const description = [...(restored.length && went ? [went] : []), ...why, ...stays].join('\n') || undefined
    if (restored.length) toast.success(`Put back ${namesOf(restored)}`, { description })
    else if (went) toast.success(went, { description })
    else toast.info('Those files already match how they were before this reply.', { description })
  }

  return (
    <>
      <h3 className="px-3.5 pt-3 pb-2 font-medium">
        {isUndone
          ? 'This reply’s changes were undone'
          : own.length + meanwhile.length
            ? 'Put back as before this reply'
            : 'Nothing can be put back'}
      </h3>
      {own.length + meanwhile.length > 0 && (
        <div className="flex min-h-0 flex-col gap-2 overflow-y-auto px-3.5 pb-2">
          <FilesGoingBack files={own} readAt={readAt} {...opening} />
          {meanwhile.length > 0 && (
            <>
              <label className="flex items-center gap-2" title="Another program or person may have made these changes">
                <Checkbox checked={withMeanwhile} onCheckedChange={(checked) => setWithMeanwhile(checked === true)} />
                Changed while a program ran
              </label>
              <FilesGoingBack files={meanwhile} readAt={readAt} {...opening} />
            </>
          )}
        </div>
      )}
      {stay.length > 0 && (
        <div
          className={cn(
            'max-h-32 shrink-0 overflow-y-auto px-3.5 text-xs text-muted-foreground',
            own.length + meanwhile.length > 0 && 'border-t border-border pt-2',
          )}
        >
          {stay.map(({ files, reason }) => (
            <p className="pb-2 text-pretty" key={reason}>
              <span className="text-soft-foreground">{reason}:</span>{' '}
              {files.slice(0, mostNamed(files)).map(({ name, opens }, at) => (
                <Fragment key={opens ?? name}>
                  {at > 0 && ', '}
                  {opens === undefined ? (
                    name
                  ) : (
                    <Opens className="rounded-xs hover:text-foreground hover:underline" path={opens} {...opening}>
                      {name}
                    </Opens>
                  )}
                </Fragment>
              ))}
              {files.length > mostNamed(files) && ` and ${files.length - mostNamed(files)} more`}
            </p>
          ))}
        </div>
      )}
      <div className="flex justify-end border-t border-border p-2">
        <Button disabled={isUndoing || !back.length} onClick={() => void undo()} size="sm" type="button">
          {isUndoing && <Spinner className="size-3.5" />}
          {isUndoing ? <Progress chatId={chatId} /> : undoDescription({ back, isUndone: false })}
        </Button>
      </div>
    </>
  )
}

function FilesGoingBack({ files, ...rest }: Opening & { files: UndoableReply['back']; readAt: number }) {
  if (!files.length) return null
  return (
    <ul className="flex flex-col gap-1">
      {files.map((each) => (
        <GoingBack key={`${each.file} ${each.to}`} {...rest} {...each} />
      ))}
    </ul>
  )
}

/** Restoring thousands of files takes a while. */
function Progress({ chatId }: { chatId: ChatId }) {
  const { data } = useQuery({ ...undoProgress.queryOptions({ input: { id: chatId } }), gcTime: 0, refetchInterval: 300 })
  return <span className="tabular-nums">{data ? `${formatNumber(data.done)} of ${formatNumber(data.all)}` : 'Undoing'}</span>
}

type GoingBackProps = Opening & UndoableReply['back'][number] & { readAt: number }

function GoingBack({ copy, file, isFolder = false, readAt, to, ...opening }: GoingBackProps) {
  const isMoved = to !== null && to !== file
  const isSameFolder = isMoved && folderOf(to) === folderOf(file)
  return (
    <li className="[contain-intrinsic-size:auto_2.25rem] [content-visibility:auto]">
      <Opens
        className="-mx-1.5 flex w-[calc(100%+0.75rem)] min-w-0 items-center gap-2.5 rounded-sm px-1.5 py-0.5 text-left hover:bg-accent"
        path={file}
        {...opening}
      >
        <span className="flex shrink-0 items-center gap-1 text-muted-foreground">
          {isFolder ? <FolderTile /> : <Thumb hostPath={file} version={readAt} />}
          {copy !== undefined && (
            <>
              <ArrowRight absoluteStrokeWidth aria-hidden size={12} strokeWidth={1.5} />
              <Thumb hostPath={copy} />
            </>
          )}
        </span>
        <span className="min-w-0">
          <span className="block truncate">{nameOf(file)}</span>
          <span className="block truncate text-xs text-muted-foreground">
            {to === null
              ? `New: goes to the ${osConventions().trash}`
              : isSameFolder
                ? `Gets its old name “${nameOf(to)}” back`
                : isMoved
                  ? `Goes back to “${nameOf(folderOf(to))}”`
                  : nameOf(folderOf(file))}
          </span>
        </span>
      </Opens>
    </li>
  )
}

const FolderTile = () => (
  <span className="grid size-8 place-items-center">
    <FileSystemFolderGlyph className="size-6" />
  </span>
)

const MOST_NAMED = 12

/** A turn can change hundreds of files, so only some are named. */
const mostNamed = ({ length }: readonly unknown[]) => (length > MOST_NAMED ? MOST_NAMED - 2 : length)
const namesOf = (names: readonly string[]) => {
  const most = mostNamed(names)
  return names.slice(0, most).join(', ') + (names.length > most ? ` and ${names.length - most} more` : '')
}

type Opening = {
  chatId: ChatId
  /** Closes the list, which would lie over what has opened. */
  onOpened: () => void
}
type OpensProps = Opening & { children: ReactNode; className: string; path: string }

/** Opens what the list names: a file, a folder or a kept version. */
function Opens({ chatId, children, className, onOpened, path }: OpensProps) {
  const window = useContext(WindowContext)
  const open = () => {
    window?.openPath(path, { group: chatId })
    onOpened()
  }
  return (
    <button className={className} disabled={!window} onClick={open} title={path} type="button">
      {children}
    </button>
  )
}

/** A thumbnail of a file, or the icon of its type. */
function Thumb({ hostPath, version }: { hostPath: string; version?: number }) {
  const theme = useContext(ThemeProviderContext)?.resolvedTheme ?? 'light'
  const src = getComputerThumbnailUrl({ hostPath, size: 64, theme, version })
  const [failed, setFailed] = useState<string>()
  return (
    <span className="relative grid size-8 shrink-0 place-items-center overflow-clip rounded-xs bg-muted inset-ring inset-ring-border">
      <FileMark className="size-5" hostPath={hostPath} name={nameOf(hostPath)} />
      {src && failed !== src && (
        // Hide the image until it has loaded.
        <img
          alt=""
          className="absolute inset-px bg-card object-contain"
          draggable={false}
          loading="lazy"
          onError={() => setFailed(src)}
          src={src}
        />
      )}
    </span>
  )
}
