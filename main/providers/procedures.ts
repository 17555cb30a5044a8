import {
  type AIProviderConfig,
  type AIProviderConfigId,
  AIProviderConfigIdSchema,
  NewAIProviderConfigSchema,
  publicAddress,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { captureFor } from '../base/capture-exception.ts'
import { liveRead } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { liveCatalog, onProviderConfigUpdate } from './catalog.ts'
import { addProviderConfig, refusalOfCheck, type AddRefusal } from './configurations/add-provider-config.ts'
import { changeProviderConfig } from './configurations/change-provider-config.ts'
import { getAIProviderConfigs, getAllAIProviderConfigs } from './configurations/configurations.ts'
import {
  connectionsReadable,
  disabledConnections,
  removeConnection,
  setConnectionEnabled,
  storedConnections,
  whyConnectionsAreLocked,
  whyKeysAreNotSaved,
} from './configurations/provider-configs-store.ts'
import { findRunningServers } from './configurations/running-servers.ts'
import { verifyAPIKey } from './configurations/verify-key.ts'
import { settleDefaultModel } from './default-model.ts'
import { fetchModelResultsForProviders } from './fetch-model.ts'
import { diskModelCache } from './model-lists/model-cache.ts'
import { allowToContinue } from './model-routes.ts'
import { forgetFailures } from './proxy/fetch-json.ts'
import { fetchWithKey } from './model-lists/list-requests.ts'
import { apiURL } from './proxy/addresses.ts'

// The procedures of this room. Windows can send keys, but never get one back.

/** A connection as windows see it. */
export type ShownProviderConfig = Pick<AIProviderConfig, 'baseURL' | 'displayName' | 'id' | 'type'>

const shown = ({ baseURL, displayName, id, type }: AIProviderConfig): ShownProviderConfig => ({
  baseURL: baseURL && publicAddress(baseURL),
  displayName,
  id,
  type,
})
const listProviderConfigs = () => storedConnections().map(shown)
async function* liveProviderConfigs(signal?: AbortSignal) {
  await connectionsReadable()
  yield* liveRead({ changes: [onProviderConfigUpdate], read: listProviderConfigs, signal })
}

/** The field of the form that a refusal is about, if any. */
const RefusalDataSchema = z.object({ field: z.enum(['apiKey', 'baseURL', 'displayName']).optional() })
type RefusalData = z.infer<typeof RefusalDataSchema>
/** Refusals that a form shows. After `UNAUTHORIZED`, the person can still save without the check. */
const refusing = procedure.errors({ BAD_REQUEST: { data: RefusalDataSchema }, UNAUTHORIZED: { data: RefusalDataSchema } })
type Refuse = Record<AddRefusal['code'], (given: { cause?: unknown; data: RefusalData; message: string }) => Error>
const refusalError = ({ code, field, ...refusal }: AddRefusal, errors: Refuse) => errors[code]({ ...refusal, data: { field } })

const afterChange = () => void settleDefaultModel().catch(captureFor('ai-gateway'))
/** Makes all windows read the catalog again, including lists that have just failed. */
function readCatalogAgain() {
  forgetFailures()
  publisher.publish('provider-config.updated', null)
}

const byId = z.object({ id: AIProviderConfigIdSchema })
const findConfig = (id: AIProviderConfigId) => getAllAIProviderConfigs().find((config) => config.id === id)
const REMOVED = { message: 'This provider was removed.', cause: undefined }

const add = refusing
  .input(z.object({ config: NewAIProviderConfigSchema, skipValidation: z.boolean().optional() }))
  .handler(async ({ errors, input }) => {
    const added = await addProviderConfig(input, { verify: verifyAPIKey, afterAdd: afterChange })
    if (!added.ok) throw refusalError(added.error, errors)
    return { id: added.value }
  })

/** Asks the provider whether a saved connection still works. */
const verify = refusing.input(byId).handler(async ({ errors, input }) => {
  const config = findConfig(input.id)
  if (!config) throw errors.NOT_FOUND(REMOVED)
  const verified = await verifyAPIKey(config)
  if (!verified.ok) throw refusalError(refusalOfCheck(verified.error), errors)
  readCatalogAgain()
  afterChange()
})

const update = refusing
  .input(
    byId.extend({
      change: NewAIProviderConfigSchema.omit({ type: true }).partial(),
      skipValidation: z.boolean().optional(),
    }),
  )
  .handler(async ({ errors, input }) => {
    const changed = await changeProviderConfig(input, { verify: verifyAPIKey })
    if (!changed.ok) throw refusalError(changed.error, errors)
    afterChange()
  })

export const providerConfig = {
  add,
  credits: procedure.input(byId).handler(async ({ errors, input }) => {
    const config = findConfig(input.id)
    if (!config) throw errors.NOT_FOUND(REMOVED)
    const credits = await fetchCredits(config)
    if (!credits.ok) throw toProcedureError(credits.error, errors)
    return credits.value
  }),
  list: procedure.handler(listProviderConfigs),
  live: {
    disabled: procedure.handler(({ signal }) => liveRead({ changes: [onProviderConfigUpdate], read: disabledConnections, signal })),
    list: procedure.handler(({ signal }) => liveProviderConfigs(signal)),
  },
  remove: procedure.input(byId).handler(({ input }) => {
    removeConnection(input.id)
    afterChange()
  }),
  /** The model servers running on this computer, whether connected or not. */
  runningServers: procedure.handler(() => findRunningServers()),
  setEnabled: procedure.input(byId.extend({ enabled: z.boolean() })).handler(({ input }) => setConnectionEnabled(input.id, input.enabled)),
  update,
  verify,
  /** Why new keys can't be saved on this computer, or null. */
  whyKeysAreNotSaved: procedure.handler(async () => (await whyKeysAreNotSaved()) ?? null),
  /** Why saved keys can't be read, or null. Asks a keyring again that didn't answer before. */
  whyLocked: procedure.handler(async () => {
    await connectionsReadable()
    return whyConnectionsAreLocked() ?? null
  }),
}

export const gateway = {
  models: {
    live: { list: procedure.handler(({ signal }) => liveCatalog(signal)) },
    /** The person's answer for all chats of a connection that can't be used on this computer. */
    allowToContinue: procedure
      .input(z.object({ from: AIProviderConfigIdSchema, through: AIProviderConfigIdSchema }))
      .handler(({ input }) => {
        allowToContinue(input)
        publisher.publish('provider-config.updated', null)
      }),
    /** Settles once all connections have been asked again. */
    readAgain: procedure.handler(async () => {
      readCatalogAgain()
      await fetchModelResultsForProviders(getAIProviderConfigs(), {
        captureException: captureFor('ai-gateway'),
        modelCache: diskModelCache,
      })
      // If a new connection couldn't be reached when it was added, a default model may still have to be chosen.
      afterChange()
    }),
  },
}

const AccountSchema = z.object({ data: z.object({ total_credits: z.number(), total_usage: z.number() }) })
const KeySchema = z.object({ data: z.object({ limit_remaining: z.number().nullable() }) })

/** In dollars. */
type Credits = { remaining: number }

/** What an OpenRouter key can still spend: the key's own limit or the account's balance, whichever is lower. */
async function fetchCredits(config: AIProviderConfig): Promise<Result<Credits, InstanceType<typeof TypedError.Fetch>>> {
  if (config.type !== 'openrouter') {
    return fail(new TypedError.Fetch(`Credits fetching is not supported for provider: ${config.type}`))
  }
  try {
    const [account, key] = await Promise.all([read(config, '/credits', AccountSchema), read(config, '/key', KeySchema)])
    const remainder = account.data.total_credits - account.data.total_usage
    return ok({ remaining: Math.min(remainder, key.data.limit_remaining ?? remainder) })
  } catch (cause) {
    return fail(new TypedError.Fetch('Failed to fetch credits', { cause }))
  }
}

async function read<Value>(config: AIProviderConfig, path: string, schema: z.ZodType<Value>): Promise<Value> {
  const answer = await fetchWithKey(config, apiURL({ config, path }), { cache: false })
  if (!answer.ok && answer.error.status !== undefined) {
    throw new TypedError.Fetch(`Failed to fetch ${path} (${answer.error.status})`, { status: answer.error.status })
  }
  return schema.parse(unwrap(answer))
}
