/*
 * Runs signing in, installing and asking against a local server that hands out the fake Claude
 * Code as a release. The single test goes through one account's life in order: a damaged copy, a
 * copy that disappears before a question, a refused download, and a copy that disappears while the
 * account is followed. The steps share the install folder and the account's status, so each one
 * starts from what the last one left.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { accountDir, installedCopy, installRoot } from '../account/installed-copy.ts'
import { signInToClaude } from '../account/sign-in.ts'
import { claudeAccountProviderConfigs, claudeAccountStatus, refreshClaudeAccountStatus, runInstall } from '../account/status.ts'
import { createFakeProgram } from '../driver/fake-program.fixture.ts'
import { followClaudeAccount } from '../follow-claude.ts'
import { createClaudeAccountLanguageModel, endClaudeSessions } from './language-model.ts'

test('signing in replaces a damaged copy, and if one disappears, it is installed again and the step goes on, or the chat says why not', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  const program = readFileSync(createFakeProgram(path.join(folder, 'program')).executablePath)
  let isRefused = false
  const server = createServer((_, response) => {
    // The flag is read at each request, so the test can switch between refusing and serving while
    // the server runs.
    if (isRefused) response.writeHead(403).end()
    // Longer than the time between two signs of life.
    else setTimeout(() => response.end(program), 1500)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // The hash and the size come from the same bytes that the server sends, so the manifest fits the
  // download.
  const sha256 = createHash('sha256').update(program).digest('hex')
  const build = { binary: 'claude', sha256, size: program.length, packageName: '@claude/code', packageVersion: '1.0.0' }
  const files = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const manifest = { version: '2.1.300', files, platforms: { [`${process.platform}-${process.arch}`]: build } }
  writeFileSync(path.join(folder, 'release.json'), JSON.stringify(manifest))
  vi.stubEnv('TESSELWICK_CLAUDE_CODE', path.join(folder, 'release.json'))
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: path.join(folder, 'workspace') } as unknown as WorkspaceConfig)
  onTestFinished(async () => {
    await endClaudeSessions()
    server.close()
    vi.unstubAllEnvs()
  })

  expect(claudeAccountStatus()).toEqual({ kind: 'unknown' })
  mkdirSync(accountDir(), { recursive: true })
  // The account's record exists before any sign-in here, so the fake program can report a
  // signed-in account.
  writeFileSync(path.join(accountDir(), 'fake-account.json'), JSON.stringify({ loggedIn: true, authMethod: 'claude.ai' }))
  const damaged = path.join(installRoot(), manifest.version, build.binary)
  mkdirSync(path.dirname(damaged), { recursive: true })
  // An empty file that may be executed stands where the installed program belongs: it is present,
  // but it isn't the release.
  writeFileSync(damaged, '', { mode: 0o755 })
  expect(await signInToClaude()).toMatchObject({ status: { kind: 'signed-in' } })
  const [{ configDir, executablePath = '' }] = claudeAccountProviderConfigs()
  const model = createClaudeAccountLanguageModel({ configDir, executablePath, providerConfigId: 'claude-account' })('opus')
  const ask = () => model.doGenerate({ prompt: [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }] })
  // Removes the program but not the account folder's record.
  const disappear = () => rmSync(installRoot(), { recursive: true })

  disappear()
  expect(JSON.stringify((await ask()).content)).toContain('You said: Hello')
  expect(claudeAccountStatus()).toMatchObject({ kind: 'signed-in' })

  disappear()
  isRefused = true
  await expect(ask()).rejects.toThrow(/^Claude Code is gone .* couldn’t be installed again. The download was refused/)

  isRefused = false
  // Restores the copy first, so that following begins with a program in place.
  await runInstall()
  onTestFinished(followClaudeAccount())
  await refreshClaudeAccountStatus({ force: true })
  disappear()
  await refreshClaudeAccountStatus({ force: true })
  // The reinstall runs in the background after the status update, so the test has to poll. The
  // server alone takes 1.5 seconds, which is longer than the default limit of `waitFor`.
  await vi.waitFor(async () => expect(await installedCopy()).toBe(executablePath), { timeout: 5000 })
})
