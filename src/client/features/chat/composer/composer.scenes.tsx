import { Check, ChevronDown, LucideProvider } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import type { Submit } from '../../../common/chats/contexts.ts'
import type { ComposerDictationProps, ComposerServices } from './composer-services.ts'
import type { PromptInputHandle, PromptInputProps } from './prompt-input.tsx'

/** Files named "slow" wait until the test releases them. Those in "here" have a path on the computer. */
const held: (() => void)[] = []
const api = {
  platform: 'linux',
  homeDir: '/home/ann',
  async getFilePath({ name }: File) {
    if (name.includes('slow')) await new Promise<void>((resolve) => held.push(resolve))
    if (name.includes('broken')) throw new Error('gone')
    return name.includes('here') ? `/home/ann/${name}` : ''
  },
}
Object.assign(globalThis, { api })
const { PromptInput } = await import('./prompt-input.tsx')
const { FileDropRegion } = await import('./drop-region.tsx')
const { ComposerServicesContext } = await import('./composer-services.ts')
const { useFolderItems } = await import('./use-folder-items.ts')
const { BarButton } = await import('./bar-button.tsx')
const { OpenGesturesContext } = await import('../../../kit/tools/open-gestures.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')

const opened: string[] = []
const gestures = (target: { kind: string; url?: string }) => ({
  onClick: () => void opened.push(target.url ?? target.kind),
  onAuxClick() {},
  onContextMenu() {},
})
const services = {
  chooseFolder: async () => '/home/ann/Spring tour',
  missingPaths: async (paths: string[]) => paths.filter((path) => !path.startsWith('/home/ann/My ')),
  closedPaths: async (paths: string[]) => paths.filter((path) => path.includes('closed')),
}

const Window = ({ children, more }: { children: ReactNode; more?: ComposerServices }) => (
  <LucideProvider {...ICON_CONTEXT_VALUE}>
    <TooltipProvider>
      <ComposerServicesContext value={{ ...services, ...more }}>
        <OpenGesturesContext value={gestures}>{children}</OpenGesturesContext>
      </ComposerServicesContext>
      <Toaster />
    </TooltipProvider>
  </LucideProvider>
)

const SKILLS = ['weekly', 'report', 'translate'].map((name) => ({
  id: `mine:${name}`,
  name,
  qualifiedName: name,
  aliases: [`${name}s`],
  description: `Write a ${name}`,
  source: { label: 'Yours' },
}))

function Composer(props: Partial<PromptInputProps>) {
  const input = useRef<PromptInputHandle>(null)
  const [sent, setSent] = useState<Submit[]>(() => {
    // Tests share the page, so remove what the previous one left.
    opened.length = held.length = 0
    Object.assign(globalThis, { kept: undefined })
    return []
  })
  const onSubmit = (value: Submit) => {
    setSent((now) => [...now, value])
    const snapshot = input.current?.snapshot()
    input.current?.clear()
    Object.assign(globalThis, { fail: () => snapshot && input.current?.restore(snapshot) })
  }
  useEffect(() => {
    const release = () => {
      for (const go of held.splice(0)) go()
    }
    Object.assign(globalThis, { opened, sent, release, composer: input.current })
  })
  const onChange = (content: unknown) => void Object.assign(globalThis, { kept: content })
  return (
    <PromptInput
      autoFocus
      isKeyboardHome
      label="Message"
      modelPicker={
        <BarButton className="text-muted-foreground" onPress={() => {}}>
          Auto <ChevronDown size={12} />
        </BarButton>
      }
      modelURI="model:auto"
      onChange={onChange}
      onSubmit={onSubmit}
      placeholder="Reply"
      ref={input}
      {...props}
    />
  )
}

/** Nobody has made a new line in a message yet, and this is the last message with the hint. */
export function FirstMessage() {
  const [isKnown, setKnown] = useState(false)
  const services = useMemo(
    () => ({ useNewLineHint: () => (isKnown ? undefined : { noteNewLine: () => setKnown(true), noteSent: () => setKnown(true) }) }),
    [isKnown],
  )
  return (
    <Window more={services}>
      <Composer />
    </Window>
  )
}

export const NewTab = () => (
  <Window>
    <Composer onPage={(url) => void opened.push(url)} pageOf={(message) => (message.includes(' ') ? undefined : `https://${message}`)} />
  </Window>
)

export const Reply = () => (
  <Window>
    <FileDropRegion className="flex h-screen flex-col justify-end bg-background pb-4">
      <p className="mx-auto w-[min(var(--transcript-column),calc(100%-50px))] grow pt-10 text-read" data-testid="reply">
        With 34 of you, it comes to € 227.75 each.
      </p>
      <Composer onStop={() => {}} />
    </FileDropRegion>
  </Window>
)

/** An agent has created new skills since they were read. */
export function WithMenu() {
  const [skills, setSkills] = useState(SKILLS.slice(0, 1))
  return (
    <Window more={{ onSlash: () => setSkills(SKILLS) }}>
      <div className="flex h-screen flex-col justify-end pb-4">
        <Composer
          actions={[{ label: 'Plan first', icon: <Check />, onSelect: () => void opened.push('plan') }]}
          apps={[{ name: 'Mail', slug: 'mail' }]}
          skills={skills}
        />
      </div>
    </Window>
  )
}

export function WithoutModel() {
  const [modelURI, setModel] = useState<string>()
  return (
    <Window>
      <Composer chooseModel={() => setModel('model:auto')} modelURI={modelURI} />
    </Window>
  )
}

export const NewChat = () => (
  <Window>
    <div className="flex h-screen flex-col justify-center bg-background">
      <Composer placeholder="What do you need?" size="new" />
    </div>
  </Window>
)

/** As a window draws it at 150 %. */
export const Zoomed = () => (
  <AppZoomContext value={1.5}>
    <div style={{ zoom: 1.5 }}>
      <Window>
        <div className="flex h-[calc(100vh/1.5)] flex-col justify-end bg-background pb-4">
          <Composer apps={[{ name: 'Mail', slug: 'mail' }]} skills={SKILLS} />
        </div>
      </Window>
    </div>
  </AppZoomContext>
)

/** The fastest possible field, for comparison. */
export const PlainField = () => <textarea aria-label="Message" className="h-80 w-full text-read" />

function Speaking({ onTake }: ComposerDictationProps) {
  useEffect(() => onTake({ words: { settled: 'to all', interim: 'of you' } }), [onTake])
  return null
}
export const Dictating = () => (
  <Window>
    <ComposerServicesContext value={{ Dictation: Speaking }}>
      <Composer defaultContent={{ prompt: 'Hello', items: [] }} />
    </ComposerServicesContext>
  </Window>
)

const STAGING = { knows: (path: string) => path.endsWith('own.png') }
/** A draft whose folder other programs change. */
export function DraftFolder() {
  const input = useRef<PromptInputHandle>(null)
  const [names, setNames] = useState(['a.txt', 'given.txt', 'own.png'])
  const inFolder = useMemo(() => names.map((name) => ({ kind: 'file' as const, path: `/drafts/1/${name}` })), [names])
  const draft = { id: '1', folder: '/drafts/1', attached: [{ kind: 'file' as const, path: '/drafts/1/given.txt' }], inFolder }
  useFolderItems({ draft, input, staging: STAGING })
  return (
    <Window>
      <PromptInput label="Message" onSubmit={() => {}} ref={input} />
      <button onClick={() => setNames(['b.txt', 'own.png'])}>Change</button>
    </Window>
  )
}

export function Leaving() {
  const [isHere, setHere] = useState(true)
  return (
    <Window>
      {isHere && <Composer />}
      <button onClick={() => setHere(false)}>Leave</button>
    </Window>
  )
}
