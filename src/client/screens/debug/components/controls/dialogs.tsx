/*
 * Draws two sections of a debug screen from kit components and fixed sample content. The first
 * gathers things that open over the page or report a change, the second gathers containers that
 * fold, filter or scroll. Callbacks touch no real data: they do nothing, resolve a promise or move
 * local state. Both sections fill their scrolling parts from one shared list of lines, and only
 * the first keeps state of its own.
 */
import { AIProviderTypeSchema } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { useState } from 'react'
import { CopyButton } from '../../../../kit/ui/copy-button.tsx'
import { DeleteWithProgressDialog } from '../../../../common/base/delete-with-progress.tsx'
import { AIProviderIcon } from '../../../../common/providers/ai-provider-icon.tsx'
import { StateArrival } from '../../../../kit/ui/state-arrival.tsx'
import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from '../../../../kit/ui/accordion.tsx'
import { Alert, AlertDescription, AlertTitle } from '../../../../kit/ui/alert.tsx'
import { ConfirmDialog } from '../../../../kit/ui/confirm-dialog.tsx'
import { Badge } from '../../../../kit/ui/badge.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandShortcut,
} from '../../../../kit/ui/command.tsx'
import {
  Dialog,
  DialogBody,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '../../../../kit/ui/dialog.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '../../../../kit/ui/hover-card.tsx'
import { ScrollArea } from '../../../../kit/ui/scroll-area.tsx'
import { SidebarContent, SidebarMenu, SidebarMenuButton, SidebarMenuItem, SidebarProvider } from '../../../../kit/ui/sidebar.tsx'
import { Row, Section } from './section.tsx'

const LINES = Array.from({ length: 40 }, (_, index) => `Line ${index + 1}`)

/**
 * Two ways of opening a dialog stand side by side. The confirm dialog and the long dialog get
 * their button as a trigger and need no state here, while the delete dialog is controlled through
 * `open`, because its button is a sibling outside it. Its `onDelete` ignores what it is deleting
 * and resolves after 6000 ms, long enough to watch the progress. That promise never rejects, so a
 * failed deletion can't be shown from here.
 */
export function Dialogs() {
  // Set to true by the button, and handed back by the dialog through `onOpenChange`. Without that
  // second path the dialog would stay open, since `open` follows this value alone.
  const [isDeleting, setDeleting] = useState(false)
  // Feeds both the `state` of the arrival and the text inside it, so the two change in the same
  // render. The first press takes it from 1 to 2 and the text becomes `2 people`.
  const [count, setCount] = useState(1)
  // The long dialog caps its height at 24rem and puts the forty lines in the body, between header
  // and footer. The copy button's `onCopy` resolves at once and writes nothing itself. The buttons
  // inside the alerts have no handlers, so they only show how a small button sits beside the text.
  return (
    <Section id="dialogs">
      <Row>
        <ConfirmDialog
          action="Delete"
          description="The chat and what it kept in its own folder go to the Trash. Your receipts stay where they are."
          onConfirm={() => {}}
          title="Delete “Sort the scanned receipts”?"
          trigger={<Button size="sm">Delete a chat…</Button>}
          variant="destructive"
        />
        <Dialog>
          <DialogTrigger asChild>
            <Button size="sm">Long dialog</Button>
          </DialogTrigger>
          <DialogContent maxHeight="24rem">
            <DialogHeader>
              <DialogTitle>What changed</DialogTitle>
              <DialogDescription>Everything since Thursday.</DialogDescription>
            </DialogHeader>
            <DialogBody>
              {LINES.map((line) => (
                <p key={line}>{line}</p>
              ))}
            </DialogBody>
            <DialogFooter>
              <DialogClose asChild>
                <Button variant="outline">Close</Button>
              </DialogClose>
            </DialogFooter>
          </DialogContent>
        </Dialog>
        <Button onClick={() => setDeleting(true)} size="sm">
          Delete with progress…
        </Button>
        <DeleteWithProgressDialog
          description="They go with the tasks they started."
          items={['Choir tour budget', 'Letter to the landlord']}
          onDelete={() => new Promise((resolve) => setTimeout(resolve, 6000))}
          onOpenChange={setDeleting}
          open={isDeleting}
          title="Delete 2 chats?"
        />
      </Row>
      <Row>
        <HoverCard>
          <HoverCardTrigger asChild>
            <Button size="sm" variant="ghost">
              Rest here
            </Button>
          </HoverCardTrigger>
          <HoverCardContent>Maren Lind, last seen this morning.</HoverCardContent>
        </HoverCard>
        <CopyButton onCopy={() => Promise.resolve()} tooltip="Copy the address" />
        <Button onClick={() => setCount(count + 1)} size="sm" variant="ghost">
          Change
        </Button>
        <StateArrival as="span" className="rounded-md px-1" state={count}>
          {count} people
        </StateArrival>
      </Row>
      <Alert variant="warning">
        <AlertDescription>
          <AlertTitle>Two apps are signed out</AlertTitle>
          Chats can’t use them until you sign in.
        </AlertDescription>
        <Button size="xs">Show</Button>
      </Alert>
      <Alert variant="destructive">
        <AlertDescription>
          <AlertTitle>The model didn’t answer</AlertTitle>
          Nothing you wrote is lost.
        </AlertDescription>
        <Button size="xs">Try again</Button>
      </Alert>
      <Alert>
        <AlertDescription>Files of this folder are read only.</AlertDescription>
      </Alert>
    </Section>
  )
}

/**
 * The accordion's `defaultValue` has to repeat an item's `value`, here `first`, for that item to
 * start open. `LINES` appears twice, in a command list of height `h-56` and in a scroll area of
 * height `h-24`, to show how each handles overflow. The provider icons are mapped from the options
 * of the schema, so a provider type added there gets its place in this row without an edit here.
 */
export const Layout = () => (
  <Section id="layout">
    <Accordion defaultValue={['first']}>
      <AccordionItem value="first">
        <AccordionTrigger>Where are my files?</AccordionTrigger>
        <AccordionContent>In the folder you chose, in their own formats.</AccordionContent>
      </AccordionItem>
      <AccordionItem value="second">
        <AccordionTrigger>Who can read them?</AccordionTrigger>
        <AccordionContent>You, and whoever you share the folder with.</AccordionContent>
      </AccordionItem>
    </Accordion>
    <Command className="h-56 shadow-float-sm" label="Search">
      <CommandInput placeholder="Search" />
      <CommandList>
        <CommandEmpty>Nothing matches</CommandEmpty>
        <CommandGroup heading="Lines">
          {LINES.map((line) => (
            <CommandItem key={line}>
              {line}
              <CommandShortcut>Enter</CommandShortcut>
            </CommandItem>
          ))}
        </CommandGroup>
      </CommandList>
    </Command>
    <ScrollArea className="h-24 rounded-xl bg-muted">
      <div className="p-3">
        {LINES.map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
    </ScrollArea>
    <SidebarProvider className="min-h-0 rounded-xl bg-shell p-2">
      <SidebarContent>
        <SidebarMenu>
          <SidebarMenuItem>
            <SidebarMenuButton isActive>General</SidebarMenuButton>
          </SidebarMenuItem>
          <SidebarMenuItem>
            <SidebarMenuButton>
              <span>Models</span>
              <Badge className="ml-auto">3</Badge>
            </SidebarMenuButton>
          </SidebarMenuItem>
        </SidebarMenu>
      </SidebarContent>
    </SidebarProvider>
    <Row>
      {AIProviderTypeSchema.options.map((type) => (
        <AIProviderIcon key={type} showTooltip type={type} />
      ))}
    </Row>
  </Section>
)
