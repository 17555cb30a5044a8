// What the whole app with 3,000 chats and ten tabs uses while it is idle, compared with an empty window in the same browser. Linux only.
import { spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { writeOpenBrowser } from '../app/drive-browser.ts'
import { keepTabs, runAppWithChats } from './app-with-chats.ts'
import { report } from './measure.ts'

const SETTLED_MS = 20_000
/** Longer than the interval at which the app checks for changes from other computers. */
const REST_MS = 45_000

type Work = { cpu: number; wakes: number; memory: number }
/** What a process and its children have used so far: milliseconds of processor time, the number of wake-ups, and MB of memory. */
function workOf(pid: number): Work {
  const read = (file: string) => {
    try {
      return readFileSync(`/proc/${file}`, 'utf8')
    } catch {
      return '' // The process has just ended.
    }
  }
  const tasks = existsSync(`/proc/${pid}`) ? readdirSync(`/proc/${pid}/task`) : []
  const status = tasks.map((task) => /^voluntary_ctxt_switches:\s+(\d+)/m.exec(read(`${pid}/task/${task}/status`))?.[1])
  const stat = read(`${pid}/stat`)
  const [user = 0, system = 0] = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .slice(11, 13)
  const own = {
    cpu: (Number(user) + Number(system)) * 10,
    wakes: status.reduce((sum, count) => sum + Number(count ?? 0), 0),
    memory: Number(/^Pss:\s+(\d+)/m.exec(read(`${pid}/smaps_rollup`))?.[1] ?? 0) / 1024,
  }
  const children = tasks.flatMap((task) => read(`${pid}/task/${task}/children`).split(' ').filter(Boolean))
  return children
    .map((child) => workOf(Number(child)))
    .reduce((sum, { cpu, memory, wakes }) => ({ cpu: sum.cpu + cpu, wakes: sum.wakes + wakes, memory: sum.memory + memory }), own)
}

const app = await runAppWithChats({ 'A tour': 40 }, { others: 3000 })
const { home } = app
await keepTabs(app.window, ['/chats', '/files', '/apps', '/browser', '/chats', '/files', '/apps', '/browser', '/chats', '/files'])
const flags = [`--user-data-dir=${home}/bare`, '--headless=new', '--no-first-run', '--no-default-browser-check']
if (process.getuid?.() === 0) flags.push('--no-sandbox')
const bare = spawn(await writeOpenBrowser(home), [...flags, '--app=data:text/html,<p>Bare'], { stdio: 'ignore' })
await app.settled()
await wait(SETTLED_MS)
const both = [app.pid(), bare.pid!]
const before = both.map(workOf)
await wait(REST_MS)
const [ours, floor] = both.map(workOf).map((after, index) => ({
  cpu: (after.cpu - before[index].cpu) / (REST_MS / 100),
  wakes: (after.wakes - before[index].wakes) / (REST_MS / 1000),
  memory: after.memory,
}))
const line = (name: string, what: keyof Work, unit: 'MB' | '%' | 'a second') =>
  report({ name: `a whole app at rest, ${name}`, ours: [ours[what]], floor: [floor[what]], unit })
line('processor', 'cpu', '%')
line('wake-ups', 'wakes', 'a second')
line('memory', 'memory', 'MB')
const gone = new Promise((resolve) => bare.once('exit', resolve))
bare.kill()
await gone
await app.end()
