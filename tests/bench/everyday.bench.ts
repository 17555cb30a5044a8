// The whole app with 3,000 chats and ten tabs: how quickly a tab appears, and for how long the main process is blocked. Linux only.
import { spawn } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { appHref, BROWSER_HREF, chatHref, fileHref, folderHref } from '../../src/shared/screen-routes.ts'
import { say } from '../app/chat-app.ts'
import { replyOfDay } from '../app/turns-of-days.ts'
import { keepTabs, openChat, runAppWithChats, TRANSCRIPT } from './app-with-chats.ts'
import { measure, report } from './measure.ts'
import { bareFrame, timeUntilShown } from './watch-window.ts'

const TURNS = 500
/**
 * Writes the longest time for which a process was blocked to a file named by an environment variable. Starts again when the file is
 * deleted. The process's helpers don't inherit this, and its threads may be blocked.
 */
const WATCH = `
  import { monitorEventLoopDelay } from 'node:perf_hooks'
  import { existsSync, writeFileSync } from 'node:fs'
  import { isMainThread } from 'node:worker_threads'
  const { BLOCKS: file, NODE_OPTIONS: _, ...environment } = process.env
  if (isMainThread) {
    process.env = environment
    const delay = monitorEventLoopDelay({ resolution: 5 })
    delay.enable()
    setInterval(() => {
      if (!existsSync(file)) delay.reset()
      writeFileSync(file, String(delay.max / 1e6))
    }, 1000).unref()
  }`
const watching = `--import=data:text/javascript,${encodeURIComponent(WATCH)}`

const app = await runAppWithChats({ 'A long tour': TURNS, 'A short tour': 12 }, { others: 3000 })
const { home, provider } = app
const notes = path.join(home, 'Workspace/notes.md')
const days = Array.from({ length: 90 }, (_, day) => replyOfDay(day + 1)).join('\n\n')
writeFileSync(notes, `# Notes of the tour\n\n${days}`.slice(0, 50_000))
const chat = readdirSync(path.join(home, 'Workspace/.tesselwick/chats')).find((name) => name.endsWith('tour-0'))!

/**
 * The tabs by their addresses, each with text that its screen shows and, if that text also appears elsewhere, the element that contains it.
 */
const SCREENS = {
  Files: [folderHref(path.join(home, 'Workspace')), 'notes.md'],
  'an app page': [appHref('gmail'), 'Gmail'],
  [`a chat of ${TURNS} turns`]: [chatHref(chat as Parameters<typeof chatHref>[0]), `That is all for day ${TURNS}.`, TRANSCRIPT],
  'a Markdown file of 50 KB': [fileHref(notes), 'Notes of the tour'],
} as const
const OTHERS = [BROWSER_HREF, '/apps', '/files', '/chats', '/apps', '/chats']

const blocks = path.join(home, 'blocks')
const bareBlocks = path.join(home, 'bare-blocks')
const bareNode = spawn(process.execPath, [watching, '-e', 'setInterval(() => {}, 1e6)'], { env: { ...process.env, BLOCKS: bareBlocks } })
const window = await app.restart({ BLOCKS: blocks, NODE_OPTIONS: watching })
await keepTabs(window, [...OTHERS, ...Object.values(SCREENS).map(([href]) => href)])
const tab = (number: number) => window.locator(`[role=tab][data-tab-key="tab${number}"]`)
await app.settled()
for (const file of [blocks, bareBlocks]) rmSync(file)
const floor = await bareFrame(window)
for (const [index, [name, [, words, within = '[data-app-tab-active]']]] of Object.entries(SCREENS).entries()) {
  await measure({
    name: `${name} opened again, against one frame`,
    runs: 7,
    async ours() {
      await tab(0).click()
      await wait(700)
      return timeUntilShown(window, { within, words }, () => tab(OTHERS.length + index).click())
    },
    floor,
  })
}
await tab(3).click()
await openChat(window, 'A short tour')
await window.getByRole('textbox', { name: 'Reply' }).click()
provider.answer(days)
await say(window, 'Plan all the other days')
await wait(5000)
const noted = (file: string) => [Number(readFileSync(file, 'utf8'))]
report({ name: 'the longest block of the main process, against a bare one', ours: noted(blocks), floor: noted(bareBlocks) })
bareNode.kill()
await app.end()
