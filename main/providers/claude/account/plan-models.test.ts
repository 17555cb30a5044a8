/*
 * Checks how a plan's models become catalog entries and how their context windows are read. The
 * first test runs the whole path against a fake program, including the two ways it can fail. The
 * second passes a small session object straight to the window reader, so that it can use a
 * deadline of 20 ms.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { expect, test } from 'vitest'
import { createFakeProgram } from '../driver/fake-program.fixture.ts'
import { contextWindowsOf, fetchClaudeAccountModels } from './plan-models.ts'

const connection = { id: AIProviderConfigIdSchema.parse('c'), type: 'claude-account' as const, apiKey: '', cacheIdentifier: 'c' }

test('a plan’s models are listed once each, with the ids that other providers use', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'claude-'))
  const { executablePath } = createFakeProgram(folder, {
    models: [
      { value: 'default', resolvedModel: 'claude-sonnet-9' },
      { value: 'sonnet', resolvedModel: 'claude-sonnet-9', supportedEffortLevels: ['low', 'high'] },
      { value: 'claude-opus-8-1[1m]', resolvedModel: 'claude-opus-8-1-20270101[1m]' },
      { value: 'opus', resolvedModel: 'claude-opus-8-1' },
      { value: 'haiku' },
    ],
    windows: { sonnet: 200_000, 'claude-opus-8-1[1m]': 1_000_000 },
  })
  const listed = await fetchClaudeAccountModels({ ...connection, configDir: path.join(folder, 'config'), executablePath })
  // "default" is skipped, and "haiku" has no full name to resolve to. "opus" shares its canonical
  // id with the "[1m]" variant listed before it, so five listed models leave two entries.
  expect(listed.ok && listed.value).toMatchObject([
    {
      canonicalId: 'claude-sonnet-9',
      providerId: 'claude-sonnet-9',
      name: 'Claude Sonnet 9',
      contextLength: 200_000,
      reasoning: { efforts: ['low', 'high'] },
      tags: expect.arrayContaining(['default']) as string[],
    },
    { canonicalId: 'claude-opus-8.1', providerId: 'claude-opus-8-1[1m]', contextLength: 1_000_000 },
  ])
  // Both failures arrive as a result with an error, not as a rejection.
  expect(await fetchClaudeAccountModels(connection)).toMatchObject({ error: { message: 'No Claude Code executable is configured.' } })
  const gone = await fetchClaudeAccountModels({ ...connection, executablePath: path.join(folder, 'gone') })
  expect(gone).toMatchObject({ error: { message: "Failed to list the Claude account's models" } })
})

test('context sizes that take too long are left out', async () => {
  let model = ''
  const session = {
    useModel: (value: string) => Promise.resolve(void (model = value)),
    contextUsage: () => (model === 'slow' ? new Promise(() => {}) : Promise.resolve({ rawMaxTokens: model === 'odd' ? 0 : 5 })),
  }
  const listed = ['default', 'a', 'odd', 'slow', 'b'].map((value) => ({ value }))
  // "default" isn't asked, "odd" reports 0, and "slow" never answers. "b" comes after "slow" and
  // is therefore never reached, which leaves only "a".
  expect(await contextWindowsOf(session, listed, 20)).toEqual(new Map([['a', 5]]))
})
