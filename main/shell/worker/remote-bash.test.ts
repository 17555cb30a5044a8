import { mkdirSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Worker } from 'node:worker_threads'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CommandRuns } from '../command-runs.ts'
import { currentCall, withinCall } from '../../base/turns/call-context.ts'
import { defineCommand } from '../contracts.ts'
import { CHAT, createChatDisk, SESSION } from '../file-system/chat-disk.fixture.ts'
import { buildWorkspaceFsLayout } from '../paths/layout.ts'
import { startBackgroundRun } from '../processes/background/background-run.ts'
import { SubprocessTreeTerminationError } from '../processes/process-trees.ts'
import { processExists } from '../processes/signals.ts'
import { createChatShell } from './chat-shell.ts'
import { createRemoteBash, setBashWorkerFactory, type MainThreadParts } from './remote-bash.ts'
import { startBashWorker } from './start-worker.ts'
import { fromWireError, toWireError } from './wire-error.ts'

let workers: Worker[] = []
beforeEach(() => {
  workers = []
  setBashWorkerFactory((name) => {
    const worker = startBashWorker(name)
    workers.push(worker)
    return worker
  })
})

afterEach(async () => {
  for (const worker of workers) await worker.terminate()
})

async function openChat(parts: Partial<MainThreadParts> = {}) {
  const disk = createChatDisk()
  const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
  const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
  return { disk, options, shell: createRemoteBash(options, { mainCommands: [], mainShell, ...parts }) }
}

test('passwords and keys are hidden however they reach the answer, but the commands themselves get them', async () => {
  const { disk, shell } = await openChat()
  const [address, hidden] = ['https://sam:pa55@example.com/x', 'https://***@example.com/x']
  disk.write(path.join(disk.work, 'url'), address)
  for (const [command, told] of [
    ['cat url', hidden],
    ['url=$(cat url); echo "$url"', `${hidden}\n`],
    ['for word in $(cat url); do printf %s "$word"; done', hidden],
    ['cat url | sed s/com/org/', hidden.replace('com', 'org')],
    ['bash -c "cat url"', hidden],
    ['cat url > copy; cmp url copy && [ "$(cat url)" = "https://sam:pa""55@example.com/x" ] && echo same', 'same\n'],
  ])
    expect([command, (await shell.exec(command)).stdout]).toEqual([command, told])
  const commandRuns = new CommandRuns()
  const failed = await withinCall({ commandRuns }, () => shell.exec('python3 -c "exit(open(\'url\').read())"'))
  expect(failed.stderr).toBe(`${hidden}\n`)
  expect(JSON.stringify(commandRuns.rows())).not.toContain('pa55')
})

test('if the worker is killed, its commands fail and are gone, and the next one works', async () => {
  const { disk, shell } = await openChat()
  await shell.exec('true')
  const [worker] = workers
  const running = ['echo > first; /bin/sleep 60', 'sleep 60'].map((command) =>
    startBackgroundRun({ command, run: async (signal) => ({ ...(await shell.exec(command, { signal })), output: '' }) }),
  )
  await expect.poll(() => readdirSync(disk.work)).toContain('first')
  const [pid] = running[0].pids().running
  expect(processExists(pid)).toBe(true)
  await worker.terminate()
  for (const run of running)
    expect(await run.completion).toMatchObject({
      kind: 'error',
      errorMessage: expect.stringMatching(/^The bash worker (exited with code|crashed)/),
    })
  await expect.poll(() => processExists(pid)).toBe(false)
  expect((await shell.exec('echo again')).stdout).toBe('again\n')
  expect(workers).toHaveLength(2)
})

test('a busy loop lets other chats use the thread, and can be stopped', async () => {
  const { shell } = await openChat()
  for (const command of ['while true; do :; done', 'for ((;;)); do ((i++)); done', "bash -c 'until false; do x=1; done'"]) {
    const stop = new AbortController()
    const looping = shell.exec(command, { signal: stop.signal })
    expect((await shell.exec('/bin/echo other')).stdout).toBe('other\n')
    stop.abort()
    expect((await looping).exitCode).not.toBe(0)
  }
  expect(workers).toHaveLength(1)
})

test('a worker that a command blocks forever is ended, and the next command gets another', async () => {
  const { shell } = await openChat()
  await shell.exec('true')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const lost = [shell.exec("eval 'while true; do :; done'")]
    await new Promise((resolve) => workers[0].once('message', resolve))
    lost.push(shell.exec('echo waiting'))
    vi.advanceTimersByTime(60_000)
    for (const each of lost) await expect(each).rejects.toThrow('held up by one of its commands')
  } finally {
    vi.useRealTimers()
  }
  expect((await shell.exec('echo again')).stdout).toBe('again\n')
  expect(workers).toHaveLength(2)
})

test('ten chats run commands at once without affecting each other', async () => {
  const { disk } = await openChat()
  const base = await disk.layout()
  const chats = Array.from({ length: 10 }, (_each, index) => `chat-${index}` as ChatId)
  const answers = await Promise.all(
    chats.map(async (chatId) => {
      const folder = path.join(path.dirname(disk.work), chatId)
      mkdirSync(folder)
      const layout = buildWorkspaceFsLayout({ chatHostRoot: folder, folders: {}, rules: { ...base.rules, rules: [] } })
      const commandRuns = new CommandRuns()
      let streamed = ''
      const main = defineCommand('tesselwick', async ([word]) => ({
        exitCode: 0,
        stderr: '',
        stdout: `${chatId} ${word} ${currentCall().raisedAsks?.size}\n`,
      }))
      const options = { chatId, sessionId: SESSION, layout }
      const shell = createRemoteBash(options, {
        mainCommands: ['tesselwick'],
        mainShell: () => createChatShell(options, { commands: [main] }),
        answerScript: async () => ({ result: `script of ${chatId}` }),
      })
      const call = { commandRuns, raisedAsks: new Set([chatId]), outputSink: (text: string) => void (streamed += text) }
      const command = `echo ${chatId} > name; /bin/sh -c 'cat name; sleep 0.2; cat name'; tesselwick hello; python3 -c 'import tesselwick; print(tesselwick.call("x"))'; ls ..`
      const { stdout } = await withinCall(call, () => shell.exec(command))
      return { stdout, streamed, names: commandRuns.rows().map(({ name }) => name) }
    }),
  )
  for (const [index, { names, stdout, streamed }] of answers.entries()) {
    const chatId = `chat-${index}`
    expect(stdout).toContain(`${chatId}\n${chatId}\n${chatId} hello 1\nscript of ${chatId}\n`)
    expect(
      streamed
        .split(/(?<=\n)/)
        .slice(0, 3)
        .join(''),
    ).toBe(`${chatId}\n${chatId}\nscript of ${chatId}\n`)
    expect(names).toEqual(expect.arrayContaining(['tesselwick', 'python3']))
  }
}, 60_000)

test('a command on the main thread belongs to its call, even if it is stopped or fails', async () => {
  const seen: unknown[] = []
  const stop = new AbortController()
  const commands = [
    defineCommand('tesselwick', async (args, { cwd, env, stdin }) => {
      seen.push({ args, cwd: path.basename(cwd), exported: env.get('X'), stdin: Buffer.from(stdin).toString('hex') })
      return { exitCode: 2, stdout: 'answer\n', stderr: 'note\n' }
    }),
    defineCommand('fg', async (args, { signal }) => {
      stop.abort()
      await sleep(60_000, undefined, { signal }).catch(() => {})
      seen.push(['stopped', ...args])
      return { exitCode: 130, stdout: '', stderr: '' }
    }),
    defineCommand('kill', async () => {
      throw new SubprocessTreeTerminationError(7)
    }),
  ]
  const names = commands.map(({ name }) => name)
  const { options } = await openChat()
  const shell = createRemoteBash(options, { mainCommands: names, mainShell: () => createChatShell(options, { commands }) })
  const answer = await shell.exec(
    `mkdir sub; cd sub; export X='a b'; python3 -c 'import sys; sys.stdout.buffer.write(bytes([255, 10]))' | tesselwick "two words" '$X;' | tr a-z A-Z; echo \${PIPESTATUS[1]}`,
  )
  expect(answer).toMatchObject({ stdout: 'ANSWER\n2\n', stderr: 'note\n' })
  expect(seen).toEqual([{ args: ['two words', '$X;'], cwd: 'sub', exported: 'a b', stdin: 'ff0a' }])
  await shell.exec('wait bg_1', { signal: stop.signal })
  expect(seen[1]).toEqual(['stopped', '--called-as-wait', 'bg_1'])
  await expect(shell.exec('kill 7')).rejects.toBeInstanceOf(SubprocessTreeTerminationError)
})

test('an error keeps its cause, its properties and its type between threads', () => {
  const cause = Object.assign(new TypeError('inner'), { code: 'EX', handle: () => {} })
  const error = fromWireError(
    structuredClone(toWireError(new AggregateError([new SubprocessTreeTerminationError(4), 'text'], 'outer', { cause }))),
  )
  expect(error).toMatchObject({ name: 'AggregateError', message: 'outer', cause: { name: 'TypeError', code: 'EX' } })
  const { errors } = error as unknown as { errors: Error[] }
  expect(errors).toMatchObject([{ pid: 4 }, { message: 'text' }])
  expect(errors[0]).toBeInstanceOf(SubprocessTreeTerminationError)
})

test('a command that cannot be sent or was stopped before it began ends at once', async () => {
  const { options, shell } = await openChat()
  const unsendable = { ...options, model: (() => {}) as never }
  await expect(
    createRemoteBash(unsendable, { mainCommands: [], mainShell: () => Promise.reject(new Error()) }).exec('true'),
  ).rejects.toThrow(/could not be cloned/)
  const began = performance.now()
  await shell.exec('sleep 30', { signal: AbortSignal.abort() })
  // Less than it would have slept, even on a busy computer.
  expect(performance.now() - began).toBeLessThan(25_000)
})
