/*
 * Tests the path of a capability call: the input is checked, the gate is asked, the work runs, and
 * the outcome comes back as `output` or `error`. Most tests send a small echo capability through
 * `dispatch` with a context from `capabilityContexts`, and change just the part that they are
 * about. Others go through the script channel, or hand files over from a disk with folder rules.
 * Notes about refusals, asks and guides are kept outside the answer, so they are checked
 * separately.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { CallScope } from '../../shell/contracts.ts'
import { CHAT, createChatDisk, rule, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { shellFs } from '../../shell/file-system/shell-fs.ts'
import { openStepFacts, settleStepFacts, type SavePart } from '../bash-call/step-facts.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { answerChannel } from './answer-channel.ts'
import { takeRoleRefusals } from './availability.ts'
import { capabilityContexts } from './call-contexts.ts'
import { CapabilityFailure, CommandFailure, defineCapability, type Capability, type GateAnswer } from './capability.ts'
import { dispatch } from './dispatch.ts'
import { guidesMessage } from './dispatch.ts'

/**
 * A task with neither folder rules nor a part ID. Tests that need those add them to a copy.
 */
const scope: CallScope = { chatId: CHAT, sessionId: SESSION, role: 'task' }
/**
 * Fields in `more` replace whole fields and aren't merged: passing `surfaces: { script: {} }` also
 * takes away the command words.
 */
const echo = (more: Partial<Capability> = {}) =>
  defineCapability({
    name: 'test.echo',
    summary: 'Answers what it was given.',
    input: z.object({ file_name: z.string().optional(), maxRows: z.number().optional(), deep: z.unknown().optional() }),
    run: (input) => input,
    surfaces: { cli: { words: ['test', 'echo'] }, script: { positional: ['file_name'] } },
    ...more,
  }) as Capability

/**
 * Calls as the shell would, with a registry that holds only the given capability.
 */
const call = (capability: Capability, args: unknown, signal?: AbortSignal) =>
  dispatch('test.echo', args, capabilityContexts(scope, 'cli')({ signal }), [capability])

// Each row names the fields that differ from the echo, the arguments, and the exact error
// expected.
test.each<[told: string, capability: Partial<Capability>, args: unknown, expected: unknown]>([
  ['an input that does not fit', {}, { maxRows: 'ten' }, { kind: 'failed', message: expect.stringMatching(/^maxRows: .*expected number/) }],
  ['an input that is no record', {}, 'x', { kind: 'failed', message: expect.stringContaining('expected object') }],
  [
    'a script of what only the shell has',
    { surfaces: { script: {} } },
    {},
    { kind: 'failed', message: 'there is no capability "test.echo".' },
  ],
  ['another computer', { where: { platforms: ['aix'] } }, {}, { kind: 'refused', message: 'test.echo is not available on this computer.' }],
  [
    'a failure of the work',
    { run: () => Promise.reject(new CapabilityFailure('no', { kind: 'refused' })) },
    {},
    { kind: 'refused', message: 'no' },
  ],
  [
    'a failed command',
    { run: () => Promise.reject(new CommandFailure('exit 1', 'git push')) },
    {},
    { kind: 'failed', message: 'exit 1', command: 'git push' },
  ],
  ['a gate', { gate: () => ({ kind: 'ask', ask: { id: 1 }, message: 'wait' }) }, {}, { kind: 'ask', message: 'wait', ask: { id: 1 } }],
])('a call always returns %s in the same form', async (_told, capability, args, expected) => {
  // Wraps the row's gate, or one that allows the call, so that it can be counted.
  const gate = vi.fn<NonNullable<Capability['gate']>>(capability.gate ?? (() => ({ kind: 'allowed' }) as GateAnswer))
  expect(await call(echo({ ...capability, gate }), args)).toEqual({ error: expected })
  // Only rows that bring their own `gate` or `run` get as far as the gate. The others fail
  // earlier, on the input, the surface or the platform, and must not ask it: "another computer"
  // expects 0 calls, "a failed command" expects 1.
  const isGateAsked = capability.gate !== undefined || capability.run !== undefined
  expect(gate).toHaveBeenCalledTimes(isGateAsked ? 1 : 0)
})

test('keys are read as the capability declares them, and values do not change', async () => {
  // Both spellings are swapped on purpose: `fileName` has to arrive as `file_name`, and `max_rows`
  // as `maxRows`. The same key inside `deep` is part of a value, so it stays as it is.
  const answer = await call(echo(), { fileName: 'a', max_rows: 3, deep: { fileName: 1 }, unknown: 1 })
  expect(answer).toMatchObject({ output: { file_name: 'a', maxRows: 3, deep: { fileName: 1 } } })
  expect(answer).not.toHaveProperty('output.unknown')
})

test('a stopped call does nothing', async () => {
  const run = vi.fn<NonNullable<Capability['run']>>()
  // Here the signal is aborted before the call begins.
  expect(await call(echo({ run }), {}, AbortSignal.abort())).toMatchObject({ error: { kind: 'stopped' } })
  const stop = new AbortController()
  // Stops the call while its gate is being asked, and still allows it. So the signal has to be
  // looked at again between the gate and the work.
  const gate = () => {
    stop.abort()
    return { kind: 'allowed' } as const
  }
  expect(await call(echo({ gate, run }), {}, stop.signal)).toMatchObject({ error: { kind: 'stopped' } })
  // Covers both calls above, since they share this `run`.
  expect(run).not.toHaveBeenCalled()
})

test('the chat is told once what a task was refused because of its role', async () => {
  expect(await call(echo({ where: { roles: ['chat'] } }), {})).toEqual({
    error: { kind: 'refused', message: 'only the chat has test.echo. Say in your report what the chat should do with it.' },
  })
  // This refusal comes from availability and not from the role, so it must leave no note for the
  // chat.
  await call(echo({ where: { available: () => false } }), {})
  // The note is labelled with the command's words, not with the capability's name.
  expect(takeRoleRefusals(SESSION)).toEqual(['tesselwick test echo'])
  // Taking the notes clears them, so a second reading finds none.
  expect(takeRoleRefusals(SESSION)).toEqual([])
})

test('a card and the guides that a command shows are stored with the call', async () => {
  // `withinCall` gets this record, and the calls made inside it add their asks and guides to it.
  const left = { raisedAsks: new Set<string>(), guideHandOffs: [] }
  const guides = ['one', 'two', 'three'].map((app) => ({ app, guide: `How to use ${app}\n\n` }))
  await withinCall(left, async () => {
    await call(echo({ gate: () => ({ kind: 'card', askId: 'ask_1', message: 'a card is up' }) }), {})
    // An ask can also come from the work itself, which passes its ID on with the failure.
    await call(echo({ run: () => Promise.reject(new CapabilityFailure('later', { askId: 'ask_2' })) }), {})
    await call(echo({ gate: () => ({ kind: 'read-first', guides }) }), {})
    // A loop goes on although its first request was held back.
    const again = await call(echo({ gate: () => ({ kind: 'read-first', guides: guides.slice(1) }) }), {})
    // Both guides were in the answer before this one, so the message points back to them and
    // doesn't call them new.
    expect(again.error?.message).toMatch(/^Not sent.*"two" and "three", what this command has printed already/)
  })
  expect(Array.from(left.raisedAsks)).toEqual(['ask_1', 'ask_2'])
  // Three and not five: the two guides that were asked for again aren't handed over twice.
  expect(left.guideHandOffs).toHaveLength(3)
  const message = guidesMessage(guides, 'script')
  expect(message).toMatch(/^Not sent: before the first request to "one", "two", and "three", the connected API apps whose guides/)
  expect(message).toContain('\n\n--- the guide to "one" ---\n\nHow to use one\n\n--- the guide to "two" ---\n\n')
  // On the command line the message also gives the exit status, and it speaks of a single guide in
  // the singular.
  expect(guidesMessage(guides.slice(0, 1), 'cli')).toMatch(
    /^Not sent \(exit 3\): .* "one", its guide\. Read it, then repeat the request\. .*\n\nHow to use one\n$/s,
  )
})

test('scripts are told what they may call, and share one reading of the chat', async () => {
  const { records } = await openWorkspace()
  const chat = await newChat()
  // The stored history starts with a session context, which the expected window below lacks: only
  // the user's message is seen.
  const history = vi.spyOn(ChatReads, 'history').mockResolvedValue(ok([{ role: 'session-context' }, { role: 'user' }] as SessionMessage[]))
  onTestFinished(async () => {
    history.mockRestore()
    await records.dispose()
  })
  // Returns what it read from the context, so that the answers show it. A model that can't be read
  // becomes its error text, and the call still succeeds.
  const reading = echo({
    run: async (_input, context) => ({ seen: await context.modelWindow(), model: await context.callingModel().catch(String) }),
  })
  // The second capability has no surfaces, so it must be missing from the description.
  const answer = answerChannel({ ...scope, ...chat }, [reading, { ...echo(), name: 'test.hidden', surfaces: {} }])
  expect(await answer({ kind: 'describe' })).toEqual({
    capabilities: [
      expect.objectContaining({ name: 'test.echo', positional: ['file_name'], input: expect.objectContaining({ type: 'object' }) }),
    ],
  })
  const asked = { capability: 'test.echo', args: {} }
  // Two requests at once have to share a reading that is still under way, not only one that has
  // finished.
  expect(await Promise.all([answer(asked), answer(asked)])).toEqual(
    Array(2).fill({ result: { seen: [{ role: 'user' }], model: expect.stringContaining('has not chosen a model yet') } }),
  )
  // A failed reading of the model isn't kept, so the same channel notices the choice made in
  // between. The error changes from no chosen model to no known models.
  await setChatModel(chat.chatId, 'openai/gpt-5?provider=openai&providerConfigId=own')
  expect(await answer(asked)).toMatchObject({ result: { model: expect.stringContaining('no models are known here') } })
  // Three calls asked for the window, but the history was read once.
  expect(history).toHaveBeenCalledTimes(1)
  // Gets the same words as a name that doesn't exist, so the answer doesn't give away that there
  // is such a capability.
  expect(await answer({ capability: 'test.hidden' })).toEqual({
    error: { kind: 'failed', message: 'there is no capability "test.hidden".' },
  })
  // Malformed requests must resolve to an error and not reject. `'describe '` with its trailing
  // space is neither the literal nor a call.
  for (const hostile of [undefined, 1, { capability: 7 }, { kind: 'describe ' }, []]) expect(await answer(hostile)).toHaveProperty('error')
})

test('the time of app calls is counted separately from the call that made them, even if they fail', async () => {
  const [step, messageId] = [StoreId.newPartId(), StoreId.newMessageId()]
  const savePart = vi.fn<SavePart>(async (part) => ok(part))
  // Opened before the calls, under the ID that the context passes on as `partId`, which ties the
  // app calls to this step.
  openStepFacts({ chatId: CHAT, sessionId: SESSION, messageId, step, savePart, label: 'rows added' })
  const appCall = () => ({ app: 'sheets', tool: 'add_row' })
  const context = capabilityContexts({ ...scope, partId: step }, 'script')()
  await dispatch('test.echo', {}, context, [echo({ appCall })])
  await dispatch('test.echo', {}, context, [echo({ appCall, run: () => Promise.reject(new Error('no')) })])
  await settleStepFacts(step, { files: [] })
  // The failed call counts among the 2 calls and also as the 1 failure, while the step's own count
  // stays at 1.
  expect(savePart.mock.lastCall?.[0]).toMatchObject({
    data: { apps: [{ app: 'sheets', tool: 'add_row', calls: 2, failed: 1 }], counts: [{ count: 1, label: 'rows added' }], settled: true },
  })
})

test('if a file cannot be copied for an app, the call fails with the reason', async () => {
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'report.txt'), 'report')
  const context = capabilityContexts({ ...scope, layout: await disk.layout() }, 'script')()
  // Puts an empty file where the machine's folder should be, so that creating anything beneath it
  // fails with `ENOTDIR`.
  Object.assign(getWorkspaceConfig(), { workspaceMachineDir: disk.write(disk.at('full'), '') })
  const answer = await dispatch('test.echo', {}, context, [echo({ run: () => context.readableFile(file) })])
  expect(answer).toEqual({ error: { kind: 'failed', message: expect.stringContaining('ENOTDIR') } })
})

test('an app gets a file exactly as it was when it was checked', async () => {
  const disk = createChatDisk()
  const closed = disk.at('closed')
  const secret = disk.write(path.join(closed, 'secret.txt'), 'SECRET')
  disk.set({ folders: [rule(closed, 'never')] })
  const report = disk.write(path.join(disk.work, 'report.txt'), 'report')
  mkdirSync(path.join(disk.work, 'folder'))
  symlinkSync(secret, path.join(disk.work, 'link.txt'))
  const layout = await disk.layout()
  const { fs } = await shellFs(layout)
  // With a shell, names are resolved from its working folder. The script's context below has no
  // shell, and so no folder to start from.
  const inShell = capabilityContexts({ ...scope, layout }, 'cli')({ shell: { cwd: layout.chat.shellRoot, fs } })
  const inScript = capabilityContexts({ ...scope, layout }, 'script')()

  const handed = await inShell.readableFile('report.txt')
  // Swaps the checked file for a link to the closed one after the copy was handed over. The copy
  // must keep the old content.
  renameSync(report, `${report}.old`)
  symlinkSync(secret, report)
  expect(path.basename(handed)).toBe('report.txt')
  expect(readFileSync(handed, 'utf8')).toBe('report')
  // The copy is meant for the app: the agent's own shell gets nothing from it.
  await expect(disk.run(`cat ${handed}`)).resolves.toMatchObject({ stdout: '' })
  // Releasing the context deletes the folder of copies, so it has to come after the last use of a
  // handed path.
  await inShell.release?.()
  expect(existsSync(handed)).toBe(false)

  // By now `report.txt` is a link as well, so three routes to the closed file are tried: the
  // swapped name, a link made beforehand, and the full path. Each is refused under the name that
  // was asked for.
  for (const name of ['report.txt', 'link.txt', secret])
    await expect(inShell.readableFile(name)).rejects.toThrow(`${name}: Permission denied\n`)
  await expect(inShell.readableFile('folder')).rejects.toThrow('folder is a folder; attach the files in it instead.')
  await expect(inShell.readableFile('none.txt')).rejects.toThrow('no file at none.txt to attach.')
  // A device is neither a file nor a folder, and reading this one would never end.
  await expect(inShell.readableFile('/dev/zero')).rejects.toThrow('/dev/zero')
  await expect(inScript.readableFile('report.txt')).rejects.toThrow('report.txt: a script names a file by its full path.')
  // Without a layout there are no rules to check a path against, so the file is refused even by
  // its full path.
  await expect(capabilityContexts(scope, 'script')().readableFile('/x')).rejects.toThrow('/x: no folder rules here to hand a file over by.')
})
