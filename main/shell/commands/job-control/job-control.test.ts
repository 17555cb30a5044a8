/*
 * Runs the job commands against real `sh` and `sleep` processes and checks their exit codes and
 * texts. Each test opens its own chat, so its jobs count from `bg_1` in the order in which
 * `startJob` promotes them. The commands get that chat's session and find the jobs through it. An
 * abort controller, also new for each test, plays the arrival of a message.
 */
import { once } from 'node:events'
import { spawn } from 'node:child_process'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ShellCommand, ShellCommandContext } from '../../contracts.ts'
import { promoteBackgroundProcess } from '../../processes/background/background-processes.ts'
import { rememberForegroundPrograms } from '../../processes/background/registry.ts'
import { killChatBackgroundProcesses } from '../../processes/background/session-processes.ts'
import { openChat, startProgram } from '../../processes/launch-program.fixture.ts'
import { groupIsAlive, processExists } from '../../processes/signals.ts'
import { createFgCommand } from './fg.ts'
import { listJobs } from './jobs.ts'
import { createKillCommand } from './kill.ts'

let chat: ReturnType<typeof openChat>
let message: AbortController
beforeEach(() => {
  chat = openChat()
  message = new AbortController()
})
afterEach(async () => {
  // Jobs such as `sleep 99` would outlive their test, so they are ended while the chat is still
  // open.
  await killChatBackgroundProcesses(chat.chatId)
  chat.close()
})

const run = (command: ShellCommand, args: string[]) => command.execute(args, {} as ShellCommandContext)
const kill = (...args: string[]) => run(createKillCommand(chat), args)
/**
 * A function, because `fg` asks for the time left again before each process. A constant gives each
 * one the full time, while a countdown makes them share it.
 */
const fgWithin =
  (remainingYieldMs: () => number) =>
  (...args: string[]) =>
    run(createFgCommand({ ...chat, remainingYieldMs, interruptibleWait: () => ({ signal: message.signal, release: () => {} }) }), args)
/**
 * `fg` holds back 1000 of these 6000 ms, so it waits at most 5 seconds for each process.
 */
const fg = fgWithin(() => 6000)

async function startJob(script: string) {
  const handle = startProgram('sh', ['-c', script])
  await handle.started
  const promoted = promoteBackgroundProcess({ ...chat, handle })
  if (!promoted.ok) throw promoted.error
  return { ...promoted.value, pid: promoted.value.pids[0], handle }
}

test('a process can be followed to its end by its id, its number or its program, and returns its exit code', async () => {
  const { pid } = await startJob('echo hello; exit 3')
  expect(await fg('%1')).toEqual({ exitCode: 3, stdout: 'bg_1 finished with exit code 3 after 1 second.\n\nhello\n', stderr: '' })
  // The pid is still found among the ended programs. The first read already took `hello`, so only
  // the notice is left.
  expect((await fg(String(pid))).stdout).toContain('No further output. Process log: tool-output/bg_1.log')
  // One unknown name turns the whole result into a failure, and even the section about `bg_1`
  // moves to stderr.
  const mixed = await fg('bg_1', 'bg_9')
  expect(mixed).toMatchObject({ exitCode: 1, stdout: '' })
  expect(mixed.stderr).toMatch(/^bg_1 finished[^]*\n\nfg: no background process "bg_9"\.\n$/)
  expect(await fg()).toMatchObject({ exitCode: 0, stdout: 'No background processes to wait for.\n' })
  expect((await fg('--called-as-wait', '--timeout=abc')).stderr).toBe('wait: --timeout takes a number of milliseconds.\n')
})

test('a message to the session ends a wait, and the process continues', async () => {
  await startJob('sleep 99')
  // Not awaited yet, since the abort has to cut this wait short.
  const waiting = fg()
  message.abort()
  expect((await waiting).stdout).toMatch(/^bg_1 is still running[^]*\n\n\[A message arrived for you/)
  expect(await listJobs(['-l'], chat.sessionId)).toMatch(/^bg_1 {2}\d+ {2}running {2}1s {2}sh -c sleep 99\n$/)
})

test('a script that waits for a process only continues if that succeeded', async () => {
  await startJob('sleep 1')
  await startJob('true')
  // `bg_1` needs a second but gets 200 ms. The 124 must remain although `bg_2`, read after it,
  // exits with 0.
  const early = await fg('--called-as-wait', '--timeout=200', 'bg_1', 'bg_2')
  expect(early).toMatchObject({ exitCode: 124, stdout: expect.stringContaining('still running') })
  expect(await fg('--called-as-wait')).toMatchObject({ exitCode: 0 })
})

test('of a progress bar, only the last state is shown', async () => {
  // The pause splits the bar over two writes, and each state ends in a carriage return instead of
  // a new line.
  await startJob("printf '10%%\\r'; sleep 0.4; printf '20%%\\r30%%\\r'")
  expect((await fg('bg_1')).stdout).toMatch(/\n\n30%\n$/)
})

test('however many processes are waited for, the call ends within its time', async () => {
  await startJob('sleep 99')
  await startJob('echo hello; sleep 99')
  // With the margin of 1000 ms, `bg_1` can use about one second. That leaves 0 ms for `bg_2`,
  // whose `hello` is read without waiting.
  const until = performance.now() + 2000
  expect((await fgWithin(() => until - performance.now())()).stdout).toMatch(
    /^bg_1 is still running[^]*\n\nbg_2 is still running[^]*hello\n$/,
  )
  expect(performance.now()).toBeLessThan(until)
})

test('a process is stopped once, and is reported as finished afterwards', async () => {
  const { pid } = await startJob('sleep 99')
  // Signal 0 stops nothing and only asks whether the process is running.
  expect(await kill('-0', 'bg_1')).toEqual({ exitCode: 0, stdout: '', stderr: '' })
  expect((await kill(String(pid))).stdout).toMatch(new RegExp(`^Stopped ${pid} \\(bg_1\\) \\(\`sh -c sleep 99\`\\) after \\d+m?s\\.\n$`))
  expect((await kill('bg_1')).stdout).toBe('bg_1 (`sh -c sleep 99`) had already finished.\n')
  expect((await kill('-0', 'bg_1')).stderr).toBe('kill: bg_1 is no longer running.\n')
  expect(await listJobs([], chat.sessionId)).toMatch(/^bg_1 {2}stopped by you {2}1s {2}sh -c sleep 99\n$/)
})

test('a command that writes whole files is described in one line', async () => {
  // The here-document makes the command about 6000 characters long, and `sleep` keeps the job
  // running while it is listed.
  await startJob(`: <<E\n${'words\n'.repeat(1000)}E\nsleep 99`)
  expect(await listJobs([], chat.sessionId)).toMatch(/^bg_1 +running +1s +sh -c : <<E words .{150,200}…\n$/)
  expect((await kill('bg_1')).stdout).toMatch(/^Stopped bg_1 \(`sh -c : <<E words .{150,200}…`\) after \d+m?s\.\n$/)
})

test('other signals reach the programs, which decide what to do', async () => {
  const { handle } = await startJob('trap "echo again" HUP; echo ready; while :; do sleep 0.05; done')
  // A HUP that came before the trap was set would end the shell.
  await vi.waitFor(() => expect(handle.buffer.snapshot()).toContain('ready'))
  expect(await kill('-HUP', 'bg_1')).toMatchObject({ exitCode: 0, stderr: '' })
  await vi.waitFor(() => expect(handle.buffer.snapshot()).toContain('again'))
})

test('programs left by a finished call can be stopped, but not those started elsewhere', async () => {
  // The inner shell outlives the outer one, which prints its pid. Its output goes to `/dev/null`
  // so that it doesn't hold the outer one's pipe open.
  const handle = startProgram('sh', ['-c', 'sh -c "sleep 99; :" >/dev/null & echo $!'])
  await handle.completion
  rememberForegroundPrograms(chat.sessionId, handle)
  const left = handle.buffer.drain().text.trim()
  expect((await kill(left)).stdout).toBe(`Stopped ${left}.\n`)
  const [program] = handle.pids().ended
  // Looks at the whole group, as the `sleep` under the inner shell has to end too.
  expect(await groupIsAlive(program)).toBe(false)

  const stranger = spawn('sleep', ['99'], { detached: true })
  await once(stranger, 'spawn')
  expect(await kill(String(stranger.pid), '1', 'abc', '0')).toMatchObject({ exitCode: 1, stdout: '' })
  expect(processExists(stranger.pid!)).toBe(true)
  // The chat doesn't know this process, so `afterEach` wouldn't end it.
  stranger.kill()
})

// Each row holds the arguments, stdout and stderr. In the last one, `-9` comes after a job and so
// counts as a process, not as a signal.
test.each([
  [['-l', '9'], 'KILL\n', ''],
  [['-l', 'SIGKILL'], '9\n', ''],
  [['-l', '0'], '', 'kill: 0: invalid signal specification\n'],
  [['-FOO', '1'], '', 'kill: FOO: invalid signal specification\n'],
  [[], '', 'kill: no process given. `jobs -l` lists what you can stop.\n'],
  [['bg_9', '-9'], '', 'kill: no background process "bg_9".\nkill: -9: arguments must be process ids or job ids (bg_1, %1).\n'],
])('kill %j', async (args, stdout, stderr) => expect(await kill(...args)).toMatchObject({ stdout, stderr }))

test('the signals are listed in rows of five', async () => {
  const { stdout } = await kill('bg_1', '-l')
  expect(stdout.split('\n')[0]).toBe(' 1) SIGHUP\t 2) SIGINT\t 3) SIGQUIT\t 4) SIGILL\t 5) SIGTRAP')
})
