/*
 * Draws three sections of a debug screen: signs of waiting, floating menus and toasts, and small
 * list pieces. The chat menu is written once and receives its building blocks as a prop, so the
 * dropdown and the context menu show the same entries. Menu choices live in component state, while
 * the counter behind the work toast lives in the module. That counter makes the simulated work
 * fail and succeed in turn, so both endings can be seen by pressing one button.
 */
import { Archive, ChevronRight, Copy, Download, FolderInput, Pencil, Star, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { BorderSweep, IconGlint, ShimmerSweep } from '../../../../kit/ui/shimmer-sweep.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../../../../kit/ui/collapsible.tsx'
import {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuLabel,
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../../../../kit/ui/context-menu.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../../kit/ui/dropdown-menu.tsx'
import { FuzzyHighlight } from '../../../../kit/ui/fuzzy-highlight.tsx'
import { contextMenuComponents, dropdownMenuComponents, type MenuComponents } from '../../../../kit/ui/menu-components.ts'
import { MenuScrollArea } from '../../../../kit/ui/menu-scroll-area.tsx'
import { PageSection } from '../../../../kit/ui/page-section.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../../kit/ui/popover.tsx'
import { Skeleton } from '../../../../kit/ui/skeleton.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { Row, Section } from './section.tsx'

/**
 * Used for the visible text and again for the sweep drawn with it. Sharing one constant keeps the
 * two texts identical when the wording changes.
 */
const AT_WORK = 'Putting the coach and the hostel into the budget'

/**
 * Effects are layered over a plain copy of what they decorate: the star is repeated inside the
 * glint, and the border sweep fills an `absolute inset-0` layer above the card. That layer needs
 * the `relative` wrapper, or it would stretch over some ancestor further out, and it repeats the
 * card's `rounded-2xl` so the corners match.
 */
export const Waiting = () => (
  <Section id="waiting">
    <Row>
      <Spinner delay={0} />
      <Spinner className="size-8" delay={0} thickness={3} />
      <span className="brand-shiny-icon size-4">
        <Star />
        <IconGlint>
          <Star />
        </IconGlint>
      </span>
      <span className="shiny-text text-muted-foreground">
        {AT_WORK}
        <ShimmerSweep text={AT_WORK} />
      </span>
    </Row>
    <div className="grid gap-2 py-1">
      <Skeleton className="h-2.5 w-[56%]" />
      <Skeleton className="h-2.5 w-[88%]" />
      <Skeleton className="h-2.5 w-[40%]" />
    </div>
    <div className="relative">
      <div className="rounded-2xl border border-border bg-card px-4 py-3">A card at work</div>
      <div className="absolute inset-0 rounded-2xl">
        <BorderSweep />
      </div>
    </div>
  </Section>
)

/** The same menu, as a dropdown or a context menu. */
const ChatMenu = ({ menuComponents: { Item, Separator, Shortcut, Sub, SubContent, SubTrigger } }: { menuComponents: MenuComponents }) => (
  <>
    <Item>
      <Pencil />
      Rename…
      <Shortcut>F2</Shortcut>
    </Item>
    <Item>
      <Star />
      Star
    </Item>
    <Sub>
      <SubTrigger>
        <FolderInput />
        Move to project
      </SubTrigger>
      <SubContent>
        <Item>Spring tour</Item>
        <Item>House</Item>
      </SubContent>
    </Sub>
    <Separator />
    <Item>
      <Copy />
      Copy as Markdown
    </Item>
    <Item disabled>
      <Download />
      Export…
    </Item>
    <Item variant="developer">Show the record</Item>
    <Separator />
    <Item>
      <Archive />
      Archive
      <Shortcut>Ctrl E</Shortcut>
    </Item>
    <Item variant="destructive">
      <Trash2 />
      Delete…
    </Item>
  </>
)

/**
 * Each content element gets the menu components of its own family, dropdown with dropdown and
 * context with context. Keep these pairs together when changing a menu. The long menu takes
 * padding and overflow away from its content element and leaves the scrolling to the inner area,
 * which stops growing at `max-h-80`.
 */
export function Floating() {
  // Has to equal the `value` of one of the radio items, `list` or `columns`, for one of them to be
  // marked.
  const [view, setView] = useState('list')
  // Held here rather than inside the menu, so the tick is still there when the menu is closed and
  // opened again.
  const [hasHidden, setHasHidden] = useState(false)
  // The error toast gets its readable description and the underlying `cause` as separate fields.
  // The work toast gets a new object from `halfTheTime()` on each press, but all those objects
  // share one counter. The actions `Undo` and `Try again` carry only a label, with no handler.
  return (
    <Section id="floating">
      <Row>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="sm">Chat menu</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start">
            <ChatMenu menuComponents={dropdownMenuComponents} />
          </DropdownMenuContent>
        </DropdownMenu>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button size="sm">Long menu</Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="start" className="flex flex-col overflow-hidden p-0">
            <MenuScrollArea className="max-h-80">
              {Array.from({ length: 40 }, (_, index) => (
                <dropdownMenuComponents.Item key={index}>Column {index + 1}</dropdownMenuComponents.Item>
              ))}
            </MenuScrollArea>
          </DropdownMenuContent>
        </DropdownMenu>
        <Popover>
          <PopoverTrigger asChild>
            <Button size="sm">Popover</Button>
          </PopoverTrigger>
          <PopoverContent>What belongs to the button, and stays until you press elsewhere.</PopoverContent>
        </Popover>
      </Row>
      <ContextMenu>
        <ContextMenuTrigger className="grid h-20 place-items-center rounded-xl bg-muted text-muted-foreground">
          Right-click here
        </ContextMenuTrigger>
        <ContextMenuContent>
          <ContextMenuLabel inset>View</ContextMenuLabel>
          <ContextMenuRadioGroup onValueChange={setView} value={view}>
            <ContextMenuRadioItem value="list">List</ContextMenuRadioItem>
            <ContextMenuRadioItem value="columns">Columns</ContextMenuRadioItem>
          </ContextMenuRadioGroup>
          <ContextMenuSeparator />
          <ContextMenuCheckboxItem checked={hasHidden} onCheckedChange={setHasHidden}>
            Hidden files
          </ContextMenuCheckboxItem>
          <ContextMenuSeparator />
          <ChatMenu menuComponents={contextMenuComponents} />
        </ContextMenuContent>
      </ContextMenu>
      <Row>
        <Button onClick={() => toast.success('Archived', { action: { label: 'Undo' } })} size="sm">
          Success
        </Button>
        <Button
          onClick={() =>
            toast.error('Couldn’t send your message', {
              description: 'You’re offline. It’s back in the reply box.',
              action: { label: 'Try again' },
              cause: new Error('ENETUNREACH'),
            })
          }
          size="sm"
        >
          Error
        </Button>
        <Button onClick={() => toast.work(halfTheTime())} size="sm">
          Work
        </Button>
        <Button onClick={() => toast.info('A new version is ready')} size="sm">
          Info
        </Button>
      </Row>
    </Section>
  )
}

/**
 * Lives outside the components, so it survives leaving this screen and coming back, and starts
 * again at 0 when the module is loaded afresh.
 */
let attempts = 0
/**
 * Calling this starts nothing. It returns the texts for the three stages together with `run`, and
 * the waiting and counting happen only once `run` is called.
 */
const halfTheTime = () => ({
  running: 'Moving 40 files',
  done: 'Moved 40 files',
  failed: 'Couldn’t move the files',
  // The outcome is told by the promise alone: it resolves without a value on success and rejects
  // on failure.
  run: async () => {
    // Leaves the running text 1.5 seconds to be seen. The counter moves only after this wait, so
    // of two overlapping runs the one whose timer fires first takes the next number.
    await new Promise((resolve) => setTimeout(resolve, 1500))
    // The increment comes before the remainder, so odd attempts fail: the first gives 1 % 2 = 1
    // and throws, the second gives 2 % 2 = 0 and resolves, the third throws again.
    if (++attempts % 2) throw new Error('The disk is full')
  },
})

/**
 * The chevron turns by reading `data-state=open` from the trigger, which is why the trigger
 * carries the `group` class. The highlight ranges are a flat list of numbers chosen for this exact
 * 16-character text, so a change to the text needs new ranges.
 */
export const Lists = () => (
  <Section id="lists">
    <Collapsible>
      <CollapsibleTrigger className="group flex items-center gap-1.5 rounded-sm text-muted-foreground">
        <ChevronRight className="transition-transform group-data-[state=open]:rotate-90" size={14} />
        Worked for 1 minute
      </CollapsibleTrigger>
      <CollapsibleContent animated>
        <p className="pt-2">Read the coach company’s offer</p>
        <p>Counted who has signed up</p>
      </CollapsibleContent>
    </Collapsible>
    <p>
      <FuzzyHighlight ranges={[0, 4, 9, 11]} text="Tour budget 2027" />
    </p>
    <PageSection action={<Button size="xs">Add</Button>} description="Who may open this workspace." title="People">
      <div className="rounded-xl bg-card px-3.5 py-3 shadow-sm">Maren Lind</div>
    </PageSection>
  </Section>
)
