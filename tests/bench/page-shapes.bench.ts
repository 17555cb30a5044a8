// Makes an agent in the whole app open all kinds of pages, ask for their titles and use each one. To choose some, add their names: `node
// tests/bench/page-shapes.bench.ts pop-up sign-in`.
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { say } from '../app/chat-app.ts'
import { runAppWithChats } from './app-with-chats.ts'
import { PAGE_SHAPES } from './page-shapes.ts'

const chosen = process.argv.slice(2)
const shapes = PAGE_SHAPES.filter(({ name }) => !chosen.length || chosen.includes(name))
/** As many pages as one call has time for. */
const IN_ONE_CALL = 20

const server = createServer((request, response) => {
  const [, name, rest] = /^\/([^/?]*)([^?]*)/.exec(request.url ?? '') ?? []
  const page = PAGE_SHAPES.find((shape) => shape.name === name)?.page
  response.setHeader('content-type', 'text/html')
  if (page === undefined) response.writeHead(404).end()
  else if (typeof page === 'string') response.end(page)
  else page({ request, response, rest, other: `http://localhost:${port}` })
})
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
const { port } = server.address() as AddressInfo

const { end, home, provider, window } = await runAppWithChats({})
// Not in the chat's own `/tmp`, because only the chat could read the files there.
const folder = path.join(home, 'Workspace/Seen')
mkdirSync(folder)
const saidIn = (name: string, step: number) => path.join(folder, `${name}-${step}`)
const START = `press() { agent-browser click "@$(agent-browser snapshot -i | grep "$1" | head -1 | sed 's/.*ref=\\(e[0-9]*\\).*/\\1/')" > clicked.txt 2>&1 || cat clicked.txt; }
printf 'The bill' > bill.txt; printf Another > other.txt`
const linesOf = ({ name, does = [] }: (typeof shapes)[number]) =>
  [`agent-browser open http://127.0.0.1:${port}/${name} > /dev/null; agent-browser get title`, ...does.map(([line]) => line)].map(
    (line, step) => `{ ${line}; } > ${saidIn(name, step)} 2>&1`,
  )

await window.getByRole('textbox', { name: 'New chat' }).click()
for (let from = 0; from < shapes.length; from += IN_ONE_CALL) {
  const command = [START, ...shapes.slice(from, from + IN_ONE_CALL).flatMap(linesOf)].join('\n')
  const input = { activity: 'Looking', explanation: 'Looking', command, yieldMs: 600_000 }
  provider.answer({ parts: [{ tool: 'bash', input }] }, `Seen from ${from}.`)
  await say(window, 'Go on')
  await window.getByRole('region', { name: 'Messages' }).getByText(`Seen from ${from}.`).waitFor({ timeout: 660_000 })
}
let titles = 0
for (const { name, title = name, does = [] } of shapes) {
  const said = (step: number) => (existsSync(saidIn(name, step)) ? readFileSync(saidIn(name, step), 'utf8').trim() : 'nothing')
  // Other messages about the page come after its title.
  if (said(0).split('\n', 1)[0] === title) titles++
  else console.error(`${name}: its title is ${JSON.stringify(said(0))}`)
  for (const [step, [line, prints]] of does.entries())
    if (
      !said(step + 1)
        .split('\n')
        .some((words) => words.endsWith(prints))
    )
      console.error(`${name}: ${line}\n  said ${said(step + 1)}\n  not ${prints}`)
}
console.log(`titles of pages: ${titles} of ${shapes.length} right`)
if (titles < shapes.length) process.exitCode = 1

await end()
server.closeAllConnections()
server.close()
