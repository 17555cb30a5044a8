/*
 * Draws a row of chips for the paths, pages, screens and chats that were sent along with a
 * message. Each kind picks a mark, a label and a target, and hands them to `Chip`, which draws a
 * button if there is a target and a plain label otherwise. Both share the same body and basic
 * styling, so they differ only in what can be done with them.
 */
import { AppWindow, Globe, MessageCircle } from 'lucide-react'
import type { ReactNode } from 'react'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SentChip } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { folderLabel } from '../../../../../shared/host-path.ts'
import { chatHref, matchScreen } from '../../../../../shared/screen-routes.ts'
import { useVersionNamed } from '../../../documents/versions/use-file-versions.ts'
import { VersionTag } from '../../../documents/versions/version-marks.tsx'
import { AppChipIcon } from '../../../../common/links/app-link-icon.tsx'
import { useOpenGestures, type OpenTarget } from '../../../../kit/tools/open-gestures.ts'
import { Favicon } from '../../../../common/links/site-icon.tsx'
import { ChatName } from '../notes/chat-name.tsx'
import { PathIcon } from './path-chip.tsx'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

/** What was open beside the chat when the message was sent. Each chip opens it again. */
export const SentViewChips = ({ chatId, chips }: { chatId: string; chips: readonly SentChip[] }) =>
  chips.flatMap((chip, index) => {
    switch (chip.kind) {
      // One chip of this kind can hold several paths. It returns an array, which the surrounding
      // `flatMap` flattens into the same row.
      case 'paths':
        return chip.items.map(({ kind, path }) => {
          // `PathIcon` goes by the text alone, so a folder needs a closing slash: `/home/ann/docs`
          // becomes `/home/ann/docs/`. One that already ends in a slash or backslash is left as it
          // is. The key, tooltip and label keep the original path.
          const written = kind === 'folder' && !/[\\/]$/.test(path) ? `${path}/` : path
          return (
            <Chip
              key={path}
              mark={<PathIcon className="size-4" path={written} />}
              path={path}
              target={{ kind: 'path', path: written, chatId }}
            >
              <PathName chatId={chatId} path={path} />
            </Chip>
          )
        })
      case 'page':
        return (
          <Chip key={chip.url} mark={<PageMark url={chip.url} />} target={{ kind: 'page', url: chip.url }} title={chip.url}>
            {chip.title}
          </Chip>
        )
      case 'screen':
        return (
          <Chip key={chip.url} mark={<ScreenMark href={chip.url} />} target={{ kind: 'screen', href: chip.url }}>
            {chip.title}
          </Chip>
        )
      case 'chat':
        // A chat without an id can't be opened: it gets no target and shows the title it was sent
        // with. Its key is then its place in the list.
        return (
          <Chip
            key={chip.id ?? index}
            mark={<MessageCircle size={16} />}
            target={chip.id === undefined ? undefined : { kind: 'screen', href: chatHref(chip.id) }}
          >
            {chip.id === undefined ? chip.title : <ChatName chat={chip.id}>{chip.title}</ChatName>}
          </Chip>
        )
    }
  })

function ScreenMark({ href }: { href: string }) {
  const screen = matchScreen(href)
  return screen.kind === 'app' ? <AppChipIcon slug={screen.slug} /> : <AppWindow size={16} />
}

/**
 * Only web addresses, in upper or lower case, get a site icon. An address with another scheme,
 * such as `file:`, gets the globe.
 */
const PageMark = ({ url }: { url: string }) =>
  /^https?:/i.test(url) ? <Favicon className="size-4 border-0" hasTooltip={false} url={url} /> : <Globe size={16} />

/** For a version kept by the chat, shows the file's name and the version's number. */
function PathName({ chatId, path }: { chatId: string; path: string }) {
  // A chat id that doesn't parse becomes undefined instead of throwing, and the hook still runs on
  // every render. If no version is found, the label is that of the path itself.
  const version = useVersionNamed(ChatIdSchema.safeParse(chatId).data, path)
  if (!version) return folderLabel(path)
  return (
    <>
      {version.name} <VersionTag number={version.number} />
    </>
  )
}

const CHIP = 'inline-flex h-7 max-w-60 items-center gap-1.75 rounded-md bg-card px-2 text-sm inset-ring inset-ring-border'

type ChipProps = { children: ReactNode; mark: ReactNode; path?: string; target: OpenTarget | undefined; title?: string }

/**
 * The choice is made between two components because `useOpenGestures` is a hook that needs a
 * target. Calling it conditionally in here would break the order of hooks if a target came or
 * went.
 */
const Chip = ({ target, ...chip }: ChipProps) => (target ? <OpenableChip {...chip} target={target} /> : <ChipFace {...chip} />)

function OpenableChip({ path, target, title, ...chip }: ChipProps & { target: OpenTarget }) {
  return (
    <PathTooltip path={path}>
      <button className={`${CHIP} transition-colors hover:bg-accent`} title={title} type="button" {...useOpenGestures(target)}>
        <ChipBody {...chip} />
      </button>
    </PathTooltip>
  )
}
const ChipFace = ({ title, ...chip }: Omit<ChipProps, 'path' | 'target'>) => (
  <span className={CHIP} title={title}>
    <ChipBody {...chip} />
  </span>
)
/**
 * The mark keeps its size, and a long label is cut off, since the chip has a maximum width.
 */
const ChipBody = ({ children, mark }: Pick<ChipProps, 'children' | 'mark'>) => (
  <>
    <span className="shrink-0 text-muted-foreground">{mark}</span>
    <span className="truncate">{children}</span>
  </>
)
