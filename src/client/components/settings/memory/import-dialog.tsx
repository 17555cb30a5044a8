import { useQuery } from '@tanstack/react-query'
import { CirclePlus } from 'lucide-react'
import { useId, useState, type ReactNode } from 'react'
import { SHOWN_PARTS } from '../../../../shared/shown-parts.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { AIProviderIcon } from '../../provider-marks/ai-provider-icon.tsx'
import { CopyButton } from '../../copy-button.tsx'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogBody, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialog.tsx'
import { Input } from '../../ui/input.tsx'
import { Label } from '../../ui/label.tsx'
import { anyPrompt, EXPORT_QUESTION, localPrompt, pastedPrompt, webPrompt } from './import-prompts.ts'
import { LocalSourceIcon, SourceTile, WEB_SOURCES } from './sources.tsx'

type ImportDialogProps = {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Begins the chat that imports. */
  onAsk: (words: string) => void
}

/** Where memories can be brought from. Each choice leads to a message that is ready to send. */
export const ImportDialog = ({ isOpen, onAsk, onOpenChange }: ImportDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={isOpen}>
    <DialogContent maxWidth="34rem">{isOpen && <ImportSteps onAsk={onAsk} />}</DialogContent>
  </Dialog>
)

/** Without a browser of its own the app can't ask a website: the person carries the question there and the answer back. */
type Step = { kind: 'sources' } | { kind: 'naming' } | { kind: 'asking'; name: string }

function ImportSteps({ onAsk }: Pick<ImportDialogProps, 'onAsk'>) {
  const [step, setStep] = useState<Step>({ kind: 'sources' })
  const back = () => setStep({ kind: 'sources' })
  if (step.kind === 'naming') {
    const take = (entry: string) => (SHOWN_PARTS.browser ? onAsk(anyPrompt(entry)) : setStep({ kind: 'asking', name: entry }))
    return <NameSource onBack={back} onNamed={take} />
  }
  if (step.kind === 'asking') return <AskYourself name={step.name} onBack={back} onReady={() => onAsk(pastedPrompt(step.name))} />
  return (
    <Sources
      onAsk={onAsk}
      onOther={() => setStep({ kind: 'naming' })}
      onWeb={(source) => (SHOWN_PARTS.browser ? onAsk(webPrompt(source)) : setStep({ kind: 'asking', name: source.name }))}
    />
  )
}

type SourcesProps = { onAsk: (words: string) => void; onOther: () => void; onWeb: (source: { name: string; site: string }) => void }

function Sources({ onAsk, onOther, onWeb }: SourcesProps) {
  const local = useQuery(rpcClient.workspace.memories.sources.queryOptions()).data ?? []
  return (
    <>
      <DialogHeader>
        <DialogTitle>Import from another AI</DialogTitle>
        <DialogDescription>
          Choose who knows something about you. Tesselwick keeps what lasts, in a chat that you can follow.
        </DialogDescription>
      </DialogHeader>
      <DialogBody className="grid grid-cols-2 gap-2">
        {WEB_SOURCES.map((source) => (
          <SourceTile
            detail={source.site}
            icon={<AIProviderIcon className="size-5" type={source.mark} />}
            key={source.name}
            name={source.name}
            onStart={() => onWeb(source)}
          />
        ))}
        {local.map((source) => (
          <SourceTile
            detail={source.home}
            icon={<LocalSourceIcon name={source.name} />}
            key={source.name}
            name={source.name}
            onStart={() => onAsk(localPrompt(source))}
          />
        ))}
        <SourceTile detail="By its name or address" icon={<CirclePlus size={20} />} isDashed name="Another AI" onStart={onOther} />
      </DialogBody>
    </>
  )
}

function NameSource({ onBack, onNamed }: { onBack: () => void; onNamed: (entry: string) => void }) {
  const [entry, setEntry] = useState('')
  const field = useId()
  const given = entry.trim()
  return (
    <form
      className="contents"
      onSubmit={(event) => {
        event.preventDefault()
        if (given) onNamed(given)
      }}
    >
      <DialogHeader>
        <DialogTitle>Import from another AI</DialogTitle>
      </DialogHeader>
      <DialogBody className="grid gap-1.5">
        <Label htmlFor={field}>Its name or address</Label>
        <Input autoFocus id={field} maxLength={200} onChange={({ target }) => setEntry(target.value)} value={entry} />
      </DialogBody>
      <DialogFooter>
        <Button onClick={onBack} type="button" variant="outline">
          Back
        </Button>
        <Button disabled={!given} type="submit" variant="brand">
          Continue
        </Button>
      </DialogFooter>
    </form>
  )
}

const AskYourself = ({ name, onBack, onReady }: { name: string; onBack: () => void; onReady: () => void }) => (
  <>
    <DialogHeader>
      <DialogTitle>Import from {name}</DialogTitle>
    </DialogHeader>
    <DialogBody>
      <ol className="grid gap-4">
        <StepRow number={1} title={`Ask ${name} this question`}>
          <div className="flex items-start gap-2 rounded-xl bg-muted py-2 pr-2 pl-3">
            <p className="min-w-0 flex-1 text-soft-foreground select-text">{EXPORT_QUESTION}</p>
            <CopyButton autoFocus label="Copy the question" onCopy={() => navigator.clipboard.writeText(EXPORT_QUESTION)} tooltip="Copy" />
          </div>
        </StepRow>
        <StepRow number={2} title="Copy its whole answer" />
        <StepRow number={3} title="Paste it into the message that opens, and send it" />
      </ol>
    </DialogBody>
    <DialogFooter>
      <Button onClick={onBack} type="button" variant="outline">
        Back
      </Button>
      <Button onClick={onReady} type="button" variant="brand">
        Open the message
      </Button>
    </DialogFooter>
  </>
)

const StepRow = ({ children, number, title }: { children?: ReactNode; number: number; title: string }) => (
  <li className="flex gap-2.5">
    <StepNumber number={number} />
    <div className="grid min-w-0 flex-1 gap-2">
      <span className="min-h-5 font-medium wrap-anywhere">{title}</span>
      {children}
    </div>
  </li>
)

const StepNumber = ({ number }: { number: number }) => (
  <span
    aria-hidden
    className="grid size-5 shrink-0 place-items-center rounded-full bg-brand-soft text-2xs font-semibold text-brand-ink tabular-nums"
  >
    {number}
  </span>
)
