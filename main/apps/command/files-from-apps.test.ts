import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { expect, onTestFinished, test } from 'vitest'
import { programCommands } from '../../agent-tools/command-program/program-commands.ts'
import { createTesselwickCommand } from '../../agent-tools/command-program/tesselwick-command.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { createChatShell } from '../../shell/worker/chat-shell.ts'
import { recordConnection } from '../connections/standing.ts'
import { startMcpServer } from '../mcp/mcp-server.fixture.ts'
import { openAppsForTest } from '../records/apps.fixture.ts'
import { loadApp } from '../records/read-apps.ts'
import { writeApp } from '../records/write-apps.ts'
import { createAppsConfig } from '../stores/apps-config.ts'
import { appCapabilities } from './app-command.ts'

const PDF = Buffer.from([0x25, 0x50, 0x44, 0x46, 0, 0xff, 0xfe, 0x0d, 0x0a])
const KEY = 'k3y-of-the-bursar'
const LONG = `${'name;amount\r\n'.repeat(600_000)}end`

async function openShell() {
  openKeysForTest()
  const apps = createAppsConfig()
  const disk = createChatDisk()
  openAppsForTest({ ...getWorkspaceConfig(), apps })
  const layout = await disk.layout()
  const scope = { chatId: CHAT, sessionId: SESSION, role: 'chat', layout } as const
  // No guide has to be read first.
  const ungated = appCapabilities.map((capability) => ({ ...capability, gate: () => ({ kind: 'allowed' as const }) }))
  const tesselwick = createTesselwickCommand(programCommands(scope, ungated))
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout }, { commands: [tesselwick] })
  const connected = async (slug: string, manifest: Parameters<typeof writeApp>[0]['manifest']) => {
    await writeApp({ slug, name: slug, guide: '', manifest })
    apps.setCredential(slug, { origin: new URL('url' in manifest ? manifest.url : '').origin, value: KEY })
    recordConnection(slug, { status: 'connected', manifestHash: unwrap(await loadApp(slug)).manifestHash })
  }
  const bytesOf = (name: string) => readFileSync(path.join(disk.work, name))
  return { bytesOf, connected, run: (command: string) => shell.exec(command) }
}

test('a file from an API is saved whole, where the agent wants it or in the chat’s folder, and never in part', async () => {
  const answers: Record<string, [type: string, body: string | Buffer]> = {
    '/invoice.pdf': ['application/pdf', PDF],
    '/export': ['text/csv', LONG],
    '/me': ['application/json', `{"id": 1.0, "key":"${KEY}"}`],
  }
  const http = createServer(({ url = '' }, response) => {
    const [type, body] = answers[url] ?? ['text/plain', 'No such file']
    response.writeHead(answers[url] ? 200 : 404, { 'content-type': type }).end(body)
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  const { bytesOf, connected, run } = await openShell()
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}`
  await connected('club', { type: 'api', url, auth: { kind: 'bearer' }, test: { path: '/me', method: 'GET' } })

  const get = (more: string) => run(`tesselwick app request club GET ${more}`)
  expect(await get('/invoice.pdf --out mine.pdf')).toMatchObject({ stdout: 'Wrote mine.pdf: application/pdf, 9 bytes.\n', exitCode: 0 })
  expect(bytesOf('mine.pdf')).toEqual(PDF)
  expect((await get('/invoice.pdf')).stdout).toBe('Saved ./invoice.pdf (application/pdf, 9 bytes).\n')
  expect((await get('/invoice.pdf')).stdout).toBe('Saved ./invoice-2.pdf (application/pdf, 9 bytes).\n')
  expect(bytesOf('invoice-2.pdf')).toEqual(PDF)
  await get('/export --out export.csv')
  expect(bytesOf('export.csv').toString() === LONG).toBe(true)
  expect((await run(`tesselwick app request club POST /me --json <<< '{"a":1}'`)).stdout).toContain('"status":200')
  await get('/me --out me.json')
  expect(bytesOf('me.json').toString()).toBe('{"id": 1.0, "key":"[key removed by Tesselwick]"}')
  expect(await get('/missing --out mine.pdf')).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('no file was written') })
  expect(bytesOf('mine.pdf')).toEqual(PDF)
})

test('documents and files in the answers of an app’s server are saved too', async () => {
  const { url } = await startMcpServer({
    tools: [
      {
        name: 'scan',
        run: () => ({
          content: [
            { type: 'text', text: 'Two pages' },
            { type: 'image', data: PDF.toString('base64'), mimeType: 'image/png' },
            {
              type: 'resource',
              resource: { uri: 'club://scans/a%20b.pdf?x=1', blob: PDF.toString('base64'), mimeType: 'application/pdf' },
            },
          ],
        }),
      },
    ],
    prepare: (server) =>
      server.setRequestHandler('resources/read', ({ params: { uri } }) => ({
        contents: [uri.endsWith('.txt') ? { uri, text: 'Dear all' } : { uri, mimeType: 'application/pdf', blob: PDF.toString('base64') }],
      })),
  })
  const { bytesOf, connected, run } = await openShell()
  await connected('club', { type: 'mcp', url, auth: { kind: 'bearer' } })
  expect((await run('tesselwick app read club club://files/invoice.pdf --out invoice.pdf')).stdout).toBe(
    'Wrote invoice.pdf: application/pdf, 9 bytes.\n',
  )
  expect(bytesOf('invoice.pdf')).toEqual(PDF)
  await run('tesselwick app read club club://letter.txt --out letter.txt')
  expect(bytesOf('letter.txt').toString()).toBe('Dear all')
  expect((await run('tesselwick app read club club://letter.txt')).stdout).toBe('Dear all\n')
  expect((await run('mkdir sub; cd sub; tesselwick app call club scan --out page.png')).stdout).toMatch(
    /^Two pages\nWrote page\.png: image\/png, 9 bytes\.\nSaved \/.*\/a b\.pdf \(application\/pdf, 9 bytes\)\.\n$/,
  )
  expect([bytesOf('sub/page.png'), bytesOf('a b.pdf')]).toEqual([PDF, PDF])
})
