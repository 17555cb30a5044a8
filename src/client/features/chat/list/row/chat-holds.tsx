/*
 * Turns the files, sites and apps of a chat into one list of icon buttons, each with a label and a
 * target that says what to open. Only the first few become buttons, and the rest are counted in a
 * number after them. The buttons sit inside a replaced window context, which sends what is opened
 * through it to the chat's group unless the call brings a place of its own.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useMemo, type ReactNode } from 'react'
import { isFolderPath, nameOf, nameOfPath } from '../../../../../shared/host-path.ts'
import { appHref } from '../../../../../shared/screen-routes.ts'
import { WindowGestures } from '../../../../common/files/open/use-gestures-for.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { SystemFolderIcon } from '../../../../kit/icons/folder-glyph.tsx'
import { useOpenGestures, type OpenTarget } from '../../../../kit/tools/open-gestures.ts'
import { Favicon } from '../../../../common/links/site-icon.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import { useAppsBySlug } from '../../../apps/apps-by-slug.ts'
import { KnownAppIcon } from '../../../apps/known-app-icon.tsx'
import { ownPlaceOf, useWindow, WindowContext, type WindowContextValue } from '../../../../common/tabs/context.ts'
import type { OpenOptions } from '../../../../common/tabs/placement.ts'

/** How many marks fit into a row. */
const ROW_MARKS = 4

type Held = { key: string; label: string; mark: ReactNode; target: OpenTarget }

/** Icons for what a chat has used or was given. Clicking one opens it beside the chat. */
export function ChatHolds({ chat: { holds, id }, tabIndex }: { chat: Pick<ChatListRow, 'holds' | 'id'>; tabIndex: number }) {
  // A slug that isn't found here serves as its own label. The own-property check below keeps a
  // slug such as `constructor` from matching something inherited.
  const known = useAppsBySlug()
  // The order decides what stays visible, because the row cuts the list from the end. With three
  // files, two sites and one app, it shows the three files and the first site, then +2.
  const held: Held[] = [
    ...holds.files.map((path) => ({
      key: path,
      label: nameOf(path),
      mark: isFolderPath(path) ? (
        <SystemFolderIcon className="size-3.5" />
      ) : (
        <FileTypeIcon className="size-3.5" fileName={nameOfPath(path)} />
      ),
      target: { kind: 'path', path, chatId: id } as const,
    })),
    ...holds.sites.map((host) => ({
      key: host,
      label: host,
      mark: <Favicon className="size-3.5 border-0" hasTooltip={false} url={`https://${host}/`} />,
      target: { kind: 'page', url: `https://${host}/` } as const,
    })),
    ...holds.apps.map((slug) => ({
      key: `app ${slug}`,
      label: Object.hasOwn(known, slug) ? known[slug].name : slug,
      mark: <KnownAppIcon className="size-3.5" slug={slug} />,
      target: { kind: 'screen', href: appHref(slug) } as const,
    })),
  ]
  // This return has to stay below the hook, which must run on every render.
  if (!held.length) return null
  return (
    <HoldsInChat chatId={id}>
      <span className="flex items-center" data-slot="chat-holds">
        {held.slice(0, ROW_MARKS).map(({ key, ...one }) => (
          <HoldButton key={key} tabIndex={tabIndex} {...one} />
        ))}
        {held.length > ROW_MARKS && <span className="px-0.5 text-xs text-muted-foreground tabular-nums">+{held.length - ROW_MARKS}</span>}
      </span>
    </HoldsInChat>
  )
}

function HoldButton({ label, mark, tabIndex, target }: Omit<Held, 'key'> & { tabIndex: number }) {
  // The gestures come from a hook, so each mark needs a component of its own instead of a call
  // inside the loop.
  const gestures = useOpenGestures(target)
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <button
          aria-label={`Open ${label}`}
          className="grid size-5 place-items-center rounded-xs hover:bg-secondary"
          tabIndex={tabIndex}
          type="button"
          {...gestures}
        >
          {mark}
        </button>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}

/** Makes anything opened inside `children` appear in a new tab beside the chat. Existing tabs stay. */
function HoldsInChat({ chatId, children }: { chatId: ChatId; children: ReactNode }) {
  const window = useWindow()
  // Keep the same object until the chat or the window changes, since a new context value
  // re-renders everything that reads it.
  const context = useMemo((): WindowContextValue => {
    // A place found in the options wins. Otherwise the fixed place replaces the options entirely,
    // so nothing else in them is passed on.
    const inChat = (options: OpenOptions = {}) => ownPlaceOf(options) ?? { group: chatId, ownTab: true, show: true }
    // Spread the window first, so that the three openers below replace its own and the rest of it
    // stays as it was.
    return {
      ...window,
      openPage: (url, options) => window.openPage(url, inChat(options)),
      openPath: (path, options) => window.openPath(path, inChat(options)),
      openScreen: (href, options) => window.openScreen(href, inChat(options)),
    }
  }, [chatId, window])
  return (
    <WindowContext value={context}>
      <WindowGestures>{children}</WindowGestures>
    </WindowContext>
  )
}
