import { os } from '@orpc/server'
import { getDefaultStore, useAtomValue } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { z } from 'zod'
import type { AppTab } from '../../../shared/kept-tabs.ts'
import type { WindowCommand } from '../../../shared/window-commands.ts'
import { AppZoomContext } from '../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

const TITLES = ['Choir tour budget', 'Letter to the landlord', 'Which dentist has Saturday hours', 'Soup', 'Train to Gothenburg']
const chatOf = (index: number) => `2026-10-${String(10 + (index % 20)).padStart(2, '0')}-chat-x${index + 1}`
const rows = Array.from({ length: 60 }, (_, index) => ({
  id: chatOf(index),
  title: TITLES[index % TITLES.length],
  latest: { at: 0, kind: 'reply', text: 'I’ve listed what it costs.' },
  status: 'idle',
  working: false,
}))

/** The strip's requests to the main process. */
const asked: unknown[] = []
const noting = (name: string, answer: unknown) =>
  os.input(z.unknown()).handler(({ input }) => {
    asked.push(input === undefined ? [name] : [name, input])
    return answer
  })
serveInPage({
  window: {
    answerCommand: os.input(z.unknown()).handler(() => {}),
    live: {
      others: os.handler(async function* () {
        yield [{ id: 'second', href: `/chats/${chatOf(3)}` }]
      }),
    },
    mergeAll: noting('mergeAll', null),
    moveTab: noting('moveTab', 'losesTab'),
    openNew: noting('openNew', null),
    placeTabCarry: noting('placeTabCarry', null),
    reopenClosed: noting('reopenClosed', false),
    tabCarry: { begin: noting('begin', true), update: noting('update', null), end: noting('end', 'none') },
  },
  workspace: {
    chats: {
      live: {
        rows: os.handler(async function* () {
          yield { kind: 'snapshot', epoch: 'one', rev: 0, rows }
          await new Promise(() => {})
        }),
      },
    },
  },
})
const { QueryClientProvider } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { AppRail } = await import('../rail/app-rail.tsx')
const { appTabsAtom } = await import('../../common/tabs/app-tabs/app-tabs-atom.ts')
const { BarRow } = await import('../../common/base/bar-row.tsx')
const { windowCommands } = await import('../../common/base/rpc/command-stream.ts')
const { AppMenuButton } = await import('../frame/window-bar.tsx')
const { WindowFrame } = await import('../frame/window-frame.tsx')
const { AppTabStrip } = await import('./app-tab-strip.tsx')
const { showTabHere } = await import('../../common/tabs/app-tabs/walk-tab.ts')

const store = getDefaultStore()
const setTabs = (tabs: AppTab[], selected = 0) => store.set(appTabsAtom, { tabs, selectedId: tabs[selected].id, recentlyClosed: [] })
const chatTabs = (count: number) => Array.from({ length: count }, (_, index) => ({ id: `t${index}`, pathname: `/chats/${chatOf(index)}` }))

function Window({ zoom = 1 }: { zoom?: number }) {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  Object.assign(window, {
    asked,
    show: (href: string) => showTabHere(href),
    command: (command: WindowCommand) => windowCommands.take(command),
    order: () => store.get(appTabsAtom).tabs.map(({ id }) => id),
    up: () => store.get(appTabsAtom).selectedId,
  })
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <TooltipProvider>
        <AppZoomContext value={zoom}>
          <LucideProvider {...ICON_CONTEXT_VALUE}>
            <div style={{ height: `${100 / zoom}vh`, zoom }}>
              <WindowFrame
                bar={<BarRow menu={<AppMenuButton />} tabs={<AppTabStrip />} />}
                content={
                  <div data-app-tab-active>
                    <input aria-label="Words" key={selectedId} /> {tabs.length}
                  </div>
                }
                rail={<AppRail current="chat" />}
              />
            </div>
          </LucideProvider>
        </AppZoomContext>
      </TooltipProvider>
    </QueryClientProvider>
  )
}

export function Three() {
  setTabs([
    { id: 'a', pathname: `/chats/${chatOf(0)}` },
    { id: 'b', pathname: '/files?path=Tour 2027' },
    { id: 'c', pathname: '/browser' },
  ])
  return <Window />
}
/** The states of the chats: one asks, one failed, one is working, one is done, and one is unchanged. */
export function Standings() {
  STANDINGS.forEach((standing, index) => Object.assign(rows[index], standing))
  setTabs(chatTabs(STANDINGS.length), 4)
  return <Window />
}
const STANDINGS = [{ status: 'waiting' }, { status: 'failed' }, { status: 'working', working: true }, { unread: true }, {}]
export function Zoomed() {
  setTabs(chatTabs(3))
  return <Window zoom={1.5} />
}
export function Twelve() {
  setTabs(chatTabs(12), 3)
  return <Window />
}
export function Sixty() {
  setTabs(chatTabs(60), 30)
  return <Window />
}
