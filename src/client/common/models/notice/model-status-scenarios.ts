/*
 * Holds sample inputs for `readModelStatus`, keyed by a description of the state that each one
 * stands for. Small factories build connections and models, and `scene` puts them into a catalog
 * next to the URI of the chat's model. What a scene means follows from whether that URI is listed,
 * and from what the catalog says about its connection. The tests look up the expected notice by
 * the same keys.
 */
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { AIProviderConfigIdSchema, connectionName } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import type { ModelStatusInput } from './model-status.ts'

// Every state of a chat's model, with the data that windows receive.

type Connection = Catalog['connections'][number]
/**
 * The id defaults to the type, so two calls with the same type give the same connection unless an
 * id is passed, as for `home`.
 */
const connection = (
  type: AIProviderType,
  { id = type, isOff = false, name }: { id?: string; isOff?: boolean; name?: string } = {},
): Connection => ({
  displayName: connectionName({ displayName: name, type }),
  id: AIProviderConfigIdSchema.parse(id),
  isOff,
  type,
})

/** Creates a connection's model. `fields` are its other properties. */
const model = (through: Connection, author: string, id: string, name: string, fields: Partial<AIGatewayModel> = {}): AIGatewayModel => {
  // The connection is part of the URI, so one model through two connections has two URIs but one
  // canonical id. `fields` are spread after the URI is made, so overriding the author or canonical
  // id there would leave the URI unchanged.
  const params = { provider: through.type, providerConfigId: through.id }
  const canonicalId = AIGatewayModel.CanonicalIdSchema.parse(id)
  return {
    author,
    canonicalId,
    features: ['inputText', 'outputText', 'tools'],
    name,
    params,
    providerId: AIGatewayModel.ProviderIdSchema.parse(id),
    providerName: through.displayName,
    tags: [],
    uri: AIGatewayModelURI.fromModel({ author, canonicalId, params }),
    ...fields,
  }
}

const anthropic = connection('anthropic')
const openrouter = connection('openrouter')
const chatgpt = connection('chatgpt-account')
const platform = connection('tesselwick')

const opus = model(anthropic, 'anthropic', 'claude-opus-5', 'Claude Opus 5')
/**
 * Names its successor by canonical id. In “a newer release” both models are listed, while in
 * “dropped” only the successor is.
 */
const olderOpus = model(anthropic, 'anthropic', 'claude-opus-4.5', 'Claude Opus 4.5', { replacedBy: opus.canonicalId })
const routedOpus = model(openrouter, 'anthropic', 'claude-opus-5', 'Claude Opus 5')
const gpt = model(chatgpt, 'openai', 'gpt-6', 'GPT-6')
const ownGpt = model(connection('openai'), 'openai', 'gpt-6', 'GPT-6')
/**
 * `isAuto` can tell from the author and the provider's id alone, so both are taken from
 * `OUR_MODELS`.
 */
const auto = model(platform, OUR_MODELS.author, 'auto', 'Auto', {
  providerId: AIGatewayModel.ProviderIdSchema.parse(OUR_MODELS.text.id),
})

const EMPTY: Catalog = { connections: [], errors: [], models: [], routes: {}, signedOut: [], waiting: [] }
/**
 * Stands for a catalog that has arrived, even if it is empty. “The lists did not come” therefore
 * doesn't use it and has no catalog at all.
 */
const scene = (modelURI: ModelStatusInput['modelURI'], catalog: Partial<Catalog> = {}): ModelStatusInput => ({
  catalog: { ...EMPTY, ...catalog },
  modelURI,
})
const refused = (config: Connection) => ({
  config,
  message: `Failed to fetch models for ${config.displayName}`,
  why: 'It doesn’t accept the key.',
})
/**
 * Same type as `anthropic` but another id, so the URI of `opus` doesn't match the model listed
 * here.
 */
const home = connection('anthropic', { id: 'home', name: 'Home' })
/**
 * Leaves out the `anthropic` connection, so a chat that used it can't name it. Scenes that add it,
 * turned off, get “This chat used Anthropic” or a text that it is turned off.
 */
const atHome = { connections: [home], models: [model(home, 'anthropic', 'claude-opus-5', 'Claude Opus 5')] }
/**
 * The same model through a connection of another type, which leads to “Switch to OpenRouter” when
 * `opus` is missing.
 */
const withOpus = { connections: [openrouter], models: [routedOpus] }

/**
 * `satisfies` checks each scene but keeps the exact keys, which the table of expected texts needs
 * for its type. “Another connection may continue” differs from “started on another computer” only
 * by the route from `anthropic` to `home`, and that alone removes the notice.
 */
export const modelStatusScenarios = {
  'asking the providers': scene(opus.uri, { connections: [anthropic], waiting: [anthropic.id] }),
  ready: scene(opus.uri, { connections: [anthropic], models: [opus] }),
  'another connection of its kind has it': scene(opus.uri, { ...atHome, connections: [{ ...anthropic, isOff: true }, home] }),
  'another connection of its kind has it, in a new chat': {
    ...scene(opus.uri, { ...atHome, connections: [{ ...anthropic, isOff: true }, home] }),
    isNewChat: true,
  },
  'another connection may continue': scene(opus.uri, { ...atHome, routes: { [anthropic.id]: [home.id] } }),
  'started on another computer': scene(opus.uri, atHome),
  'a newer release': scene(olderOpus.uri, { connections: [anthropic], models: [olderOpus, opus] }),
  'turned off': scene(opus.uri, { connections: [{ ...anthropic, isOff: true }, openrouter], models: [routedOpus] }),
  dropped: scene(olderOpus.uri, { connections: [anthropic], models: [opus] }),
  'signed out of its account': scene(gpt.uri, {
    connections: [connection('openai')],
    models: [ownGpt],
    signedOut: [{ id: chatgpt.id, type: 'chatgpt-account' }],
  }),
  'account not connected': scene(gpt.uri, withOpus),
  'account turned off': scene(gpt.uri, { connections: [{ ...chatgpt, isOff: true }] }),
  'logged out of Tesselwick': scene(auto.uri, withOpus),
  'key removed': scene(opus.uri, withOpus),
  'key removed, Auto is left': scene(ownGpt.uri, { connections: [platform], models: [auto] }),
  'key removed, others are left': scene(ownGpt.uri, withOpus),
  'the only key removed': scene(opus.uri),
  'its provider refuses': scene(opus.uri, { ...withOpus, connections: [anthropic, openrouter], errors: [refused(anthropic)] }),
  'the lists did not come': { hasFailed: true, modelURI: opus.uri },
  'none chosen': scene(null, withOpus),
  'none chosen, the only provider refuses': scene(null, { connections: [anthropic], errors: [refused(anthropic)] }),
  'none chosen, no list came': scene(null, {
    connections: [anthropic, openrouter],
    errors: [refused(anthropic), refused(openrouter)],
  }),
  'no models': scene(null),
} satisfies Record<string, ModelStatusInput>
