/*
 * Turns the choice of a source into the text of a message and hands that to `onAsk`. `ImportSteps`
 * switches between two views: a grid of tiles, and a form for a source that has no tile. A tile's
 * text comes from `webPrompt` or `localPrompt`, and a typed entry goes through `anyPrompt`. A
 * choice doesn't call `onOpenChange`, so what happens to the dialog afterwards is up to the owner
 * of `onAsk`.
 */
import { useQuery } from '@tanstack/react-query'
import { CirclePlus } from 'lucide-react'
import { useId, useState } from 'react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogBody, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Input } from '../../../kit/ui/input.tsx'
import { Label } from '../../../kit/ui/label.tsx'
import { anyPrompt, localPrompt, webPrompt } from './import-prompts.ts'
import { LocalSourceIcon, SourceTile, WEB_SOURCES } from './sources.tsx'

type ImportDialogProps = {
  isOpen: boolean
  onOpenChange: (isOpen: boolean) => void
  /** Starts the chat that imports the memories. */
  onAsk: (words: string) => void
}

/** The sources from which memories can be imported. Each one opens a message that is ready to send. */
export const ImportDialog = ({ isOpen, onAsk, onOpenChange }: ImportDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={isOpen}>
    <DialogContent maxWidth="34rem">
      {isOpen && <ImportSteps onAsk={onAsk} />}
      <DialogCloseButton />
    </DialogContent>
  </Dialog>
)

/**
 * Mounted only while the dialog is open, so closing it drops the current step and anything typed.
 * The next opening starts at the tiles again.
 */
function ImportSteps({ onAsk }: Pick<ImportDialogProps, 'onAsk'>) {
  const [isNaming, setNaming] = useState(false)
  if (isNaming) return <NameSource onBack={() => setNaming(false)} onNamed={(entry) => onAsk(anyPrompt(entry))} />
  return <Sources onAsk={onAsk} onOther={() => setNaming(true)} />
}

type SourcesProps = { onAsk: (words: string) => void; onOther: () => void }

function Sources({ onAsk, onOther }: SourcesProps) {
  // While the query loads, or if it fails without earlier data, the list is empty. The online
  // tiles and "Another AI" don't wait for it, and the local ones are added between them once they
  // arrive.
  const local = useQuery(rpcClient.workspace.memories.sources.queryOptions()).data ?? []
  return (
    <>
      <DialogHeader>
        <DialogTitle>Import from another AI</DialogTitle>
        <DialogDescription>
          Choose an AI that knows you. Tesselwick saves what’s worth remembering, in a chat you can follow.
        </DialogDescription>
      </DialogHeader>
      <DialogBody className="grid grid-cols-2 gap-2">
        {WEB_SOURCES.map((source) => (
          <SourceTile
            detail={source.site}
            icon={<AIProviderIcon className="size-5" type={source.mark} />}
            key={source.name}
            name={source.name}
            onStart={() => onAsk(webPrompt(source))}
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
  // Both the disabled state of the button and the submitted value use the trimmed entry, so "  "
  // counts as empty and " grok.com " is passed on as "grok.com".
  const given = entry.trim()
  return (
    <form
      className="contents"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a new page.
        event.preventDefault()
        // Guards the submit handler itself, so an empty entry is ignored however the submit was
        // triggered.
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
