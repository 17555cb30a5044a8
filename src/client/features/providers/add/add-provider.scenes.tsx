import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { NewAIProviderConfigSchema, type NewAIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { LucideProvider } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { z } from 'zod'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { scriptedAccounts } from '../../../common/providers/connect-button/scripted-accounts.fixture.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'

type Shown = Pick<NewAIProviderConfig, 'displayName' | 'type'> & { id: string }
const added: { config: NewAIProviderConfig; skipValidation?: boolean }[] = []
let providers: Shown[] = []
let defaultModelURI: string | undefined
/** A keyring that opens at the second try. */
let whyLocked: string | null = null
let lockedReads = 0
/** Why new keys can't be saved, until the second try. */
let whyNoKeys: string | null = null
let keyReads = 0
/** Connections that report their models only when they are asked again. */
const asleep = new Set<string>()
const readers = new Set<() => void>()
const slowAnswer = Promise.withResolvers<void>()

/** Yields what `read` returns now and after every change, like the main process does. */
const live = <Value,>(read: () => Value) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await new Promise<void>((resolve) => readers.add(resolve))
    }
  })
function changed() {
  const waiting = [...readers]
  readers.clear()
  for (const go of waiting) go()
}

function modelsOf({ displayName, id, type }: Shown): AIGatewayModel[] {
  const names =
    type === 'openrouter'
      ? Array.from({ length: 120 }, (_, index) => `Router ${index}`)
      : ['Sonata 5', 'Haiku of many words that go on and on 4.5', 'Opus 5']
  return names.map((name, index) => {
    const canonicalId = name.toLowerCase().replaceAll(' ', '-')
    return {
      author: type,
      canonicalId,
      providerId: canonicalId,
      name,
      providerName: displayName ?? type,
      params: { provider: type, providerConfigId: id },
      uri: `${type}/${canonicalId}?provider=${type}&providerConfigId=${id}`,
      features: ['inputText', 'outputText', 'tools'],
      tags: index === 2 ? ['recommended', 'new'] : [],
    } as unknown as AIGatewayModel
  })
}

function connect(given: Omit<Shown, 'id'>): string {
  const id = `config-${providers.length}`
  providers = [...providers, { id, ...given }]
  changed()
  setTimeout(() => {
    defaultModelURI ??= modelsOf(providers[0])[0].uri
    changed()
  }, 300)
  return id
}

/** OpenRouter's page stays open the first time, refuses the second time, and then creates a key. */
let openRouterTries = 0
const accounts = scriptedAccounts()
const refusedField = z.object({ field: z.enum(['apiKey', 'baseURL', 'displayName']).optional() })
serveInPage({
  ...accounts.procedures,
  providerConfig: {
    add: os
      .errors({ BAD_REQUEST: { data: refusedField }, UNAUTHORIZED: { data: refusedField } })
      .input(z.object({ config: NewAIProviderConfigSchema, skipValidation: z.boolean().optional() }))
      .handler(async ({ errors, input }) => {
        added.push(input)
        const { apiKey, baseURL, displayName, type } = input.config
        if (type === 'openai-compatible' && !baseURL)
          throw errors.UNAUTHORIZED({ message: 'Please enter a base URL for OpenAI-compatible', data: { field: 'baseURL' } })
        if (baseURL?.includes('slow')) await slowAnswer.promise
        if (displayName === 'Taken')
          throw errors.BAD_REQUEST({ message: 'A provider named "Taken" already exists.', data: { field: 'displayName' } })
        if (!apiKey) throw errors.UNAUTHORIZED({ message: 'The key is missing. Paste your Anthropic key.', data: { field: 'apiKey' } })
        if (apiKey.includes('wrong') && !input.skipValidation)
          throw errors.UNAUTHORIZED({ message: 'Couldn’t check the Anthropic API key', data: { field: 'apiKey' } })
        if (apiKey.includes('crash')) throw new Error('something of ours')
        const id = connect({ type, displayName })
        if (baseURL?.includes('asleep')) asleep.add(id)
      }),
    live: { list: live(() => providers) },
    whyKeysAreNotSaved: os.handler(() => (keyReads++ ? null : whyNoKeys)),
    whyLocked: os.handler(() => {
      if (whyLocked && lockedReads++) haveTwo()
      return whyLocked
    }),
  },
  openRouterConnection: {
    connect: os.input(z.object({ displayName: z.string() })).handler(async ({ input, signal }) => {
      const tries = ++openRouterTries
      if (tries === 1) await new Promise((resolve) => signal?.addEventListener('abort', resolve))
      return tries < 3 ? { outcome: 'declined' } : { id: connect({ type: 'openrouter', ...input }), outcome: 'connected' }
    }),
  },
  gateway: {
    models: {
      readAgain: os.handler(() => {
        asleep.clear()
        changed()
      }),
      live: {
        list: live(() => ({
          connections: providers.map((config) => ({ ...config, displayName: config.displayName ?? config.type, isOff: false })),
          errors: providers
            .filter(({ id }) => asleep.has(id))
            .map(({ displayName = '', id, type }) => ({
              config: { displayName, id, type },
              message: 'No list',
              why: 'It doesn’t answer.',
            })),
          models: providers.filter(({ id }) => !asleep.has(id)).flatMap(modelsOf),
          routes: {},
          signedOut: [],
          waiting: [],
        })),
      },
    },
  },
  preferences: {
    live: { defaultModelURI: live(() => defaultModelURI ?? null) },
    setDefaultModelURI: os.input(z.object({ modelURI: z.string() })).handler(({ input }) => {
      defaultModelURI = input.modelURI
      changed()
    }),
  },
})
const { FirstProvider } = await import('./first-provider.tsx')
const { AddProviderDialog } = await import('./add-provider-dialog.tsx')
const { keepDefaultModel, useDefaultModelURI } = await import('../../../common/models/main-model/use-default-model-uri.ts')
const { ModelPicker } = await import('../../../common/models/picker/model-picker.tsx')
const { PromptInput } = await import('../../chat/composer/prompt-input.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')

const client = new QueryClient()
/** Everything that the page stores outside the form. */
const keptElsewhere = () =>
  [
    JSON.stringify(
      client
        .getQueryCache()
        .getAll()
        .map(({ queryKey, state }) => [queryKey, state]),
    ),
    JSON.stringify(
      client
        .getMutationCache()
        .getAll()
        .map(({ state }) => state),
    ),
    JSON.stringify([Object.entries(localStorage), Object.entries(sessionStorage)]),
    location.href,
    document.documentElement.outerHTML,
  ].join('\n')
Object.assign(globalThis, { accounts, added, answerSlow: slowAnswer.resolve, keptElsewhere })

const Window = ({ children, zoom = 1 }: { children: ReactNode; zoom?: number }) => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <AppZoomContext value={zoom}>
        <TooltipProvider>
          <div className="bg-background text-sm text-foreground" style={{ zoom, height: `calc(100vh / ${zoom})` }}>
            {children}
          </div>
          <Toaster />
        </TooltipProvider>
      </AppZoomContext>
    </LucideProvider>
  </QueryClientProvider>
)

const Composer = () => (
  <PromptInput
    label="Message"
    modelPicker={<ModelPicker modelURI={useDefaultModelURI().modelURI} onChoose={(uri) => void keepDefaultModel(uri)} />}
    onSubmit={() => {}}
    placeholder="What do you need?"
    size="new"
  />
)

const newChat = (zoom?: number) =>
  function Scene() {
    return (
      <Window zoom={zoom}>
        <div className="flex h-full flex-col justify-center">
          <FirstProvider>
            <Composer />
          </FirstProvider>
        </div>
      </Window>
    )
  }
export const NewChat = newChat()
export const ZoomedNewChat = newChat(1.5)
function lockKeys() {
  whyLocked = 'Your saved keys can’t be read right now. The keyring is locked.'
  defaultModelURI = 'anthropic/sonata-5?provider=anthropic&providerConfigId=one'
}
export function LockedNewChat() {
  useState(lockKeys)
  return <NewChat />
}

function loseKeyring() {
  whyNoKeys = 'Keys can’t be saved right now. Install a keyring in a terminal:\nsudo apt-get install gnome-keyring\nThen try again.'
}
export function WithoutKeyring() {
  useState(loseKeyring)
  return <NewChat />
}

function haveTwo() {
  providers = [
    { id: 'one', type: 'anthropic', displayName: 'Anthropic' },
    { id: 'two', type: 'openrouter', displayName: 'Work router' },
  ]
  changed()
}
export function InDialog() {
  const [isOpen, setOpen] = useState(true)
  return (
    <Window>
      <button onClick={() => setOpen(true)} type="button">
        Open again
      </button>
      <AddProviderDialog onOpenChange={setOpen} onSuccess={() => setOpen(false)} open={isOpen} providers={[{ type: 'openai' }]} />
    </Window>
  )
}
