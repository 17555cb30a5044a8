/*
 * Runs `modelStatusOf` and `noticeFor` together, without mocks, and checks the sentence and button
 * labels a person would get. In all cases the chat is on `claude-sonnet-4` through the connection
 * `Work`; what varies is which connections exist, are disabled, failed or list models.
 */
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { expect, test } from 'vitest'
import type { FailedModelList } from '../../../../../main/providers/fetch-model.ts'
import type { ShownProviderConfig } from '../../../../../main/providers/procedures.ts'
import { noticeFor } from './model-notice.ts'
import { modelStatusOf } from './model-status.ts'

const id = (text: string) => text as AIProviderConfigId
/**
 * `uriOf('claude-sonnet-4', 'Work')` gives
 * `anthropic/claude-sonnet-4?provider=anthropic&providerConfigId=Work`. It must stay readable by
 * `readModelURI`, or the status becomes `ready` and no notice is made.
 */
const uriOf = (canonicalId: string, config: string, provider = 'anthropic') =>
  `anthropic/${canonicalId}?provider=${provider}&providerConfigId=${config}` as AIGatewayModelURI
/**
 * The name is padded with spaces so that a label such as “Switch to claude-sonnet-5” also proves
 * the trimming. The cast hides absent fields: code that starts reading another one gets undefined.
 */
const model = (canonicalId: string, config: string, provider = 'anthropic') =>
  ({
    author: 'anthropic',
    canonicalId,
    providerId: canonicalId,
    name: ` ${canonicalId} `,
    providerName: config,
    params: { provider, providerConfigId: config },
    uri: uriOf(canonicalId, config, provider),
  }) as unknown as AIGatewayModel

const work: ShownProviderConfig = { id: id('Work'), type: 'anthropic', displayName: 'Work', baseURL: undefined }
const router: ShownProviderConfig = { id: id('Router'), type: 'openrouter', displayName: 'Router', baseURL: undefined }
const old = 'claude-sonnet-4'
/**
 * Matched to the chat's model by the config's id, which is that of `work`.
 */
const refused: FailedModelList = { config: { ...work, displayName: 'Work' }, message: 'Failed', why: 'It doesn’t accept the key.' }

type Case = { disabled?: string[]; errors?: FailedModelList[]; models?: AIGatewayModel[]; providers: ShownProviderConfig[] }
// Each row holds a title, the input, the expected text and the labels; undefined text means no
// notice. In the last two rows nothing replaces the model: with `other` listed the move is “Choose
// a model” beside “Add a provider”, while with nothing listed the move is itself “Add a provider”
// and stands alone.
test.each<[string, Case, string | undefined, string[]]>([
  ['serves', { providers: [work], models: [model(old, 'Work')] }, undefined, []],
  [
    'is served by another connection of its kind',
    { providers: [{ ...work, id: id('Home') }], models: [model(old, 'Home')] },
    undefined,
    [],
  ],
  ['is behind a refused key', { providers: [work], errors: [refused] }, 'Couldn’t load models from Work', ['Add a provider', 'Retry']],
  [
    'is switched off',
    { providers: [work, router], disabled: ['Work'], models: [model(old, 'Router', 'openrouter')] },
    'Work is turned off, so Claude Sonnet 4 isn’t available',
    ['Switch to Router', 'Enable Work'],
  ],
  [
    'was dropped for a newer one',
    { providers: [work], models: [model('claude-sonnet-5', 'Work')] },
    'Work doesn’t offer Claude Sonnet 4 anymore',
    ['Switch to claude-sonnet-5'],
  ],
  [
    'lost its key while others are there',
    { providers: [router], models: [model('other', 'Router', 'openrouter')] },
    'Claude Sonnet 4 isn’t available anymore',
    ['Add a provider', 'Choose a model'],
  ],
  ['lost the only key', { providers: [] }, 'Claude Sonnet 4 isn’t available anymore', ['Add a provider']],
])('a model that %s', (_, { disabled = [], errors = [], models = [], providers }, text, labels) => {
  const status = modelStatusOf({ catalog: { errors, models }, disabled: disabled.map(id), modelURI: uriOf(old, 'Work'), providers })
  const notice = noticeFor(status)
  expect(notice?.text).toBe(text)
  // The secondary action comes first, as the row draws it. Absent actions drop out, so no notice
  // gives an empty list.
  expect([notice?.secondary, notice?.action].flatMap((action) => action?.label ?? [])).toEqual(labels)
})
