/*
 * Checks the table of model tools and the wrapper `modelTool` that turns a capability into a tool
 * for the AI SDK. The first tests go through the real tools: lookup by name, the input schema, and
 * how a stored output becomes a model message. The last one wraps a small capability built here,
 * whose `execute` is a spy, so that it can tell a refused call from one that ran.
 */
import { ok } from '@tesselwick/shared/result.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { asSchema } from 'ai'
import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { takeRoleRefusals } from '../capabilities/availability.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { callTool, modelWith } from './call-tool.fixture.ts'
import { forceLabelsRequired, modelTool } from './model-tool.ts'
import { TOOLS, TOOLS_BY_NAME, TOOLS_FOR_MODEL_OUTPUT } from './tool-set.ts'

test('every tool is found by its name', () => {
  expect(Object.keys(TOOLS_FOR_MODEL_OUTPUT)).toEqual(Array.from(TOOLS_BY_NAME.keys()))
  expect(TOOLS_BY_NAME.size).toBe(Object.keys(TOOLS).length)
})

test('a model is asked for the labels first, but may leave them out', async () => {
  const tool = await TOOLS.ReadFile.aiSDKTool('a-chat' as ChatId, modelWith('inputImage'))
  expect(tool.description).toContain('You can read images by using this tool.')
  const schema = asSchema(tool.inputSchema)
  const shown = await schema.jsonSchema
  // The JSON schema that the model sees lists the labels as required, while the validation below
  // accepts an input without them.
  expect(shown.required).toEqual(['activity', 'explanation', 'filePath'])
  expect(Object.keys(shown.properties ?? {}).slice(0, 3)).toEqual(['activity', 'explanation', 'filePath'])
  expect(await schema.validate?.({ filePath: 'a' })).toEqual({ success: true, value: { filePath: 'a' } })
  // Null stands for a field left out: `limit` and `region` are gone from the validated value.
  expect(await schema.validate?.({ filePath: 'a', limit: null, region: null })).toEqual({ success: true, value: { filePath: 'a' } })
  expect(await schema.validate?.({ filePath: 1 })).toMatchObject({ success: false })
  const labels = { activity: {}, explanation: {} }
  // Both labels end up required, in the order of the properties, although only `explanation` was
  // before. A schema without properties comes back as it was.
  expect(forceLabelsRequired({ properties: labels, required: ['explanation'] }).required).toEqual(['activity', 'explanation'])
  expect(forceLabelsRequired({ type: 'object' })).toEqual({ type: 'object' })
})

test('an output that only another build knows is passed on unchanged', async () => {
  const output = { state: 'of another build' }
  for (const name of ['read_file', 'offer_feedback'])
    expect(await TOOLS_FOR_MODEL_OUTPUT[name].toModelOutput?.({ toolCallId: 'call', input: {}, output })).toEqual({
      type: 'json',
      value: output,
    })
})

type Execute = () => Promise<ReturnType<typeof ok<string>>>
const capability = (execute: Execute) =>
  defineCapability({
    name: 'test.tool',
    summary: 'Tests.',
    input: z.object({ size: z.number() }),
    surfaces: {
      tool: {
        name: 'choose',
        description: '',
        readOnly: true,
        output: z.string(),
        timeoutMs: () => 1,
        execute,
        // Throws on purpose, so that the last test can see what is sent in its place: a string
        // output goes to the model as plain text.
        toModelOutput: () => {
          throw new Error('An output of another build')
        },
      },
    },
  })

test('a tool does nothing for the wrong kind of session, or with invalid input', async () => {
  const execute = vi.fn<Execute>(async () => ok('done'))
  const forChat = modelTool({ ...capability(execute), where: { roles: ['chat'] } })
  // Tests in other files share this process and may have left some.
  takeRoleRefusals(SESSION)
  expect(await callTool(forChat, { size: 1 })).toEqual({ error: expect.stringMatching(/^only the chat has test\.tool\./) })
  // The refusal is noted under the tool's name, `choose`, and not under the capability's name,
  // `test.tool`.
  expect(takeRoleRefusals(SESSION)).toEqual(['choose'])
  expect(await callTool(modelTool(capability(execute)), { size: 'big' })).toEqual({ error: expect.stringMatching(/^size: /) })
  // Covers both calls above: the role and the input are checked before anything runs.
  expect(execute).not.toHaveBeenCalled()
  const call = { toolCallId: 'call', input: {}, output: 'as it was' }
  expect(await modelTool(capability(execute)).staticAISDKTool().toModelOutput?.(call)).toEqual({ type: 'text', value: 'as it was' })
  // These mistakes in a definition throw as soon as the tool is made, not at its first call.
  expect(() => modelTool({ ...capability(execute), surfaces: {} })).toThrow('test.tool has no tool surface.')
  expect(() => modelTool({ ...capability(execute), gate: () => ({ kind: 'allowed' }) })).toThrow(
    'test.tool has a gate, which a tool cannot run.',
  )
})
