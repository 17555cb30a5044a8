/*
 * Decides what a tab's tooltip says below its title: a web address, a chat's latest message or the
 * path to a folder. tabTooltip is a plain function that picks the case, while ChatTabLine and
 * FolderLine are components, so their hooks run only once the detail is rendered.
 */
import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { api } from '../../common/base/bridge-api.ts'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { RowPeek } from '../../features/chat/list/row/row-marks.tsx'
import type { TabPresentation } from './closed-app-tabs.tsx'
import { useVolumesAround } from '../../common/files/trail/use-computer-volumes.ts'
import { folderCrumbs, placeAt } from './tab-tooltip-crumbs.ts'

export type TabTooltip = { title: string; detail: ReactNode }

/** The tooltip with a tab's full name and more about it, or undefined if there is nothing to add. */
export function tabTooltip(address: string, presentation: TabPresentation | undefined): TabTooltip | undefined {
  if (!presentation) return undefined
  const { title, url } = presentation
  if (url !== undefined) return { title, detail: url.replace(/^https?:\/\//i, '') }
  const screen = matchScreen(address)
  if (screen.kind === 'chat') return { title, detail: <ChatTabLine chatId={screen.chat} /> }
  // This first pass runs without volumes, because a hook can't be called here. It only settles
  // whether there is a path to show; FolderLine works out the text.
  const isNamed = folderCrumbs(address, title, { home: api?.homeDir }) !== undefined
  return isNamed ? { title, detail: <FolderLine address={address} title={title} /> } : undefined
}

function FolderLine({ address, title }: { address: string; title: string }) {
  // Hooks must run on every render, so an address without a place passes an empty path.
  const volumes = useVolumesAround(placeAt(address, api?.homeDir)?.path ?? '')
  return folderCrumbs(address, title, { home: api?.homeDir, volumes })
}

/** A chat's latest message, as in its inbox row. */
function ChatTabLine({ chatId }: { chatId: string }) {
  // Yields undefined while the list loads or if it lacks the chat, and then only the title shows.
  const { data: chat } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId) })
  return chat && <RowPeek chat={chat} search="" />
}
