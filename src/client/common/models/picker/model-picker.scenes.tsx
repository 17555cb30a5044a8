import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { LucideProvider } from 'lucide-react'
import { useRef, useState } from 'react'
import { z } from 'zod'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { noticeFor } from '../notice/model-notice.ts'
import { readModelStatus } from '../notice/model-status.ts'
import { modelStatusScenarios } from '../notice/model-status-scenarios.ts'
import { serveInPage } from '../../base/rpc/scripted-rpc.fixture.ts'
import { scriptedAccounts } from '../../providers/connect-button/scripted-accounts.fixture.ts'

type Connection = Catalog['connections'][number]
const connection = (type: AIProviderType, displayName: string): Connection => ({
  displayName,
  id: AIProviderConfigIdSchema.parse(displayName),
  isOff: false,
  type,
})
const model = (through: Connection, author: string, name: string, more: Partial<AIGatewayModel> = {}): AIGatewayModel => {
  const canonicalId = AIGatewayModel.CanonicalIdSchema.parse(name.toLowerCase().replaceAll(' ', '-'))
  const params = { provider: through.type, providerConfigId: through.id }
  return {
    author,
    canonicalId,
    features: ['inputText', 'outputText', 'tools'],
    name,
    params,
    providerId: AIGatewayModel.ProviderIdSchema.parse(canonicalId),
    providerName: through.displayName,
    tags: [],
    uri: AIGatewayModelURI.fromModel({ author, canonicalId, params }),
    ...more,
  }
}

const platform = connection('tesselwick', 'Tesselwick')
const work = connection('anthropic', 'Anthropic at work')
const router = connection('openrouter', 'OpenRouter')
const refusing = connection('openai', 'OpenAI')
const silent = connection('ollama', 'Server in the cellar')
const MAKERS = ['openai', 'google', 'qwen', 'meta-llama', 'mistralai', 'x-ai', 'deepseek', 'nobody-knows']

let catalog: Catalog = {
  connections: [work, router, refusing, silent, platform],
  errors: [{ config: refusing, message: 'Failed to fetch models for OpenAI', why: 'OpenAI doesn’t accept the key.' }],
  models: [
    model(work, 'anthropic', 'Sonata 5', { tags: ['default', 'recommended'], family: 'For everyday work' }),
    model(work, 'anthropic', 'Opus 5', { note: 'Thinks for longer', tags: ['recommended'] }),
    model(work, 'anthropic', 'Opus 4', { replacedBy: AIGatewayModel.CanonicalIdSchema.parse('opus-5') }),
    model(work, 'anthropic', 'Haiku with a name that goes on and on for as long as it can'),
    model(work, 'anthropic', 'Fable 1', { restricted: { message: 'Needs a larger plan', reason: 'plan' } }),
    ...Array.from({ length: 400 }, (_, index) =>
      model(router, MAKERS[index % MAKERS.length], `Router ${index}`, { tags: index % 50 ? [] : ['recommended'] }),
    ),
    model(platform, 'tesselwick', 'Auto', { providerId: AIGatewayModel.ProviderIdSchema.parse('tesselwick/auto'), tags: ['default'] }),
  ],
  routes: {},
  signedOut: [],
  waiting: [silent.id],
}
const readers = new Set<() => void>()
const calls: unknown[] = []
const note = (name: string) => os.input(z.unknown()).handler(({ input }) => void calls.push([name, input]))

serveInPage({
  ...scriptedAccounts().procedures,
  providerConfig: { setEnabled: note('setEnabled'), whyLocked: os.handler(() => null) },
  gateway: {
    models: {
      live: {
        list: os.handler(async function* () {
          for (;;) {
            yield catalog
            await new Promise<void>((resolve) => readers.add(resolve))
          }
        }),
      },
      readAgain: note('readAgain'),
    },
  },
})
const { ModelPicker, ModelTrouble } = await import('./model-picker.tsx')
const { ModelNoticeRow } = await import('./notice/model-notice-row.tsx')
const { PromptInput } = await import('../../../features/chat/composer/prompt-input.tsx')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
type Picker = import('./model-picker.tsx').ModelPickerHandle
type Trouble = import('./notice/model-trouble.tsx').ModelTroubleHandle
Object.assign(globalThis, {
  calls,
  change(next: Partial<Catalog>) {
    catalog = { ...catalog, ...next }
    for (const go of readers) go()
    readers.clear()
  },
})

const client = new QueryClient()
function Composer({ chosen, zoom = 1 }: { chosen: AIGatewayModelURI | null; zoom?: number }) {
  const [modelURI, setModelURI] = useState(chosen)
  const picker = useRef<Picker>(null)
  const trouble = useRef<Trouble>(null)
  const open = () => picker.current?.open()
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <AppZoomContext value={zoom}>
          <TooltipProvider>
            <div className="flex h-screen items-end bg-background pb-4 text-sm text-foreground" style={{ zoom }}>
              <PromptInput
                above={<ModelTrouble chooseModel={open} modelURI={modelURI} onChoose={setModelURI} ref={trouble} />}
                isKeyboardHome
                label="Message"
                modelPicker={<ModelPicker modelURI={modelURI} onChoose={setModelURI} ref={picker} />}
                modelURI={modelURI ?? undefined}
                onSubmit={({ prompt }) => calls.push(['send', prompt])}
                placeholder="What do you need?"
                validateSubmission={() => !trouble.current?.refusesSend()}
              />
            </div>
          </TooltipProvider>
        </AppZoomContext>
      </LucideProvider>
    </QueryClientProvider>
  )
}

export const Several = () => <Composer chosen={catalog.models[0].uri} />
export const Zoomed = () => <Composer chosen={catalog.models[0].uri} zoom={1.5} />
export const FarDown = () => <Composer chosen={catalog.models[300].uri} />
export const NoneChosen = () => <Composer chosen={null} />
export const Gone = () => <Composer chosen={model(connection('chatgpt-account', 'ChatGPT'), 'openai', 'gpt-6').uri} />
function disconnectAll() {
  catalog = { connections: [], errors: [], models: [], routes: {}, signedOut: [], waiting: [] }
}
export function Nothing() {
  useState(disconnectAll)
  return <Composer chosen={null} />
}

/** Every note, in the narrowest and in the usual reply box. */
export const Notes = () => (
  <div className="grid gap-1 bg-background p-4 text-foreground">
    {Object.entries(modelStatusScenarios).map(([name, input]) => {
      const notice = noticeFor(readModelStatus(input))
      return (
        notice && (
          <div className="flex gap-8" key={name}>
            {[360, 720].map((width) => (
              <div key={width} style={{ width }}>
                <ModelNoticeRow notice={notice} onAction={() => {}} />
              </div>
            ))}
          </div>
        )
      )
    })}
  </div>
)
