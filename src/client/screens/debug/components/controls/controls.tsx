/*
 * Shows samples of text, colours, buttons and form fields, built from the same kit components that
 * the app uses. Each exported section names itself by id through Section and arranges its samples
 * in rows and galleries. Most controls are uncontrolled and start from a default value, so they
 * can be tried without any code here following them. State is kept just for the pane button and
 * the mixed checkbox, whose looks depend on what was last chosen.
 */
import { Check, Columns2, PanelLeft, PanelRight, Search, X } from 'lucide-react'
import { useState } from 'react'
import { Avatar, AvatarFallback, getInitials } from '../../../../kit/ui/avatar.tsx'
import { Badge } from '../../../../kit/ui/badge.tsx'
import { Button, type ButtonProps } from '../../../../kit/ui/button.tsx'
import { ButtonGroup } from '../../../../kit/ui/button-group.tsx'
import { Checkbox, type CheckedState } from '../../../../kit/ui/checkbox.tsx'
import { GlyphButton, TesselwickGlyph } from '../../../../kit/ui/glyph-button.tsx'
import { Input } from '../../../../kit/ui/input.tsx'
import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from '../../../../kit/ui/input-group.tsx'
import { Label } from '../../../../kit/ui/label.tsx'
import { Progress } from '../../../../kit/ui/progress.tsx'
import { RadioGroup, RadioGroupItem } from '../../../../kit/ui/radio-group.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../../kit/ui/select.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { Switch } from '../../../../kit/ui/switch.tsx'
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../../../kit/ui/tabs.tsx'
import { Textarea } from '../../../../kit/ui/textarea.tsx'
import { Toggle, toolbarClassName } from '../../../../kit/ui/toggle.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { Gallery, Row, Section, SizeRow } from './section.tsx'

/**
 * The class names are written out in full because Tailwind finds classes by scanning the source
 * text. The caption cuts the first three characters, so 'bg-shell' reads 'shell'; an entry needs
 * the 'bg-' prefix for that to work. Six entries fill the six columns.
 */
const SURFACES = ['bg-shell', 'bg-background', 'bg-card', 'bg-muted', 'bg-accent', 'bg-popover']
/**
 * Each number is set as the custom property --tint-hue, from which the tint classes take their
 * colour, and is also the caption and the React key, so the values must be distinct. Eight of them
 * fill the eight columns. The cast at the style is needed because the React type does not list
 * custom properties.
 */
const HUES = [15, 45, 82, 125, 160, 215, 268, 325]

/**
 * The sizes quoted in the sample sentences are plain words, not measured from the classes. Whoever
 * changes the type scale has to change these sentences too, or the page will state sizes it no
 * longer shows.
 */
export const TextAndSurfaces = () => (
  <Section id="text">
    <p className="text-xl font-semibold tracking-tight">Good morning, Maren</p>
    <p className="text-lg font-semibold">Delete “Notes from Thursday”?</p>
    <p className="text-read text-pretty">
      A reply is read at 15 on 24. It keeps to about 85 letters a line, so that the eye finds the next line.
    </p>
    <p className="text-base">Notes, card titles and what you type are 14 on 22.</p>
    <p className="text-sm">Rows, buttons and menus are 13 on 18.</p>
    <p className="text-xs text-muted-foreground tabular-nums">Times and captions are 12 on 16 · 09:42 · 1.2 MB</p>
    <div className="grid grid-cols-6 gap-1.5">
      {SURFACES.map((surface) => (
        <span className={`h-10 rounded-md px-1.5 py-1 text-2xs inset-ring inset-ring-border ${surface}`} key={surface}>
          <span className="line-clamp-1 break-all">{surface.slice(3)}</span>
        </span>
      ))}
    </div>
    <div className="grid grid-cols-8 gap-1.5">
      {HUES.map((hue) => (
        <span
          className="tint grid h-8 place-items-center rounded-md bg-tint-surface font-semibold text-tint-ink"
          key={hue}
          style={{ '--tint-hue': hue } as React.CSSProperties}
        >
          {hue}
        </span>
      ))}
    </div>
    <Row>
      {[40, 24, 16, 12].map((size) => (
        <TesselwickGlyph className="text-brand-ink" key={size} size={size} />
      ))}
      <Avatar>
        <AvatarFallback>{getInitials('Maren Lind')}</AvatarFallback>
      </Avatar>
    </Row>
  </Section>
)

/**
 * The annotation keeps each entry a pair, so the first part is typed as a Button variant instead
 * of a loose string. The variant also serves as the React key, so each may appear once. Under
 * 'Kinds' the six entries at three sizes give 18 buttons, and a further row repeats the six
 * disabled.
 */
const VARIANTS: [ButtonProps['variant'], string][] = [
  ['brand', 'Allow'],
  ['default', 'Open'],
  ['outline', 'Try again'],
  ['secondary', 'Home'],
  ['ghost', 'Back'],
  ['destructive', 'Delete'],
]

export function Buttons() {
  // Drives both the pressed state and the tooltip of the right pane button. It starts open with
  // 'Hide tabs'; one click makes it false and the tooltip says 'Show tabs'. The left pane button
  // has a fixed label and no state.
  const [isPaneOpen, setPaneOpen] = useState(true)
  // The size lists are marked as const so that their items keep the literal types that the size
  // prop expects. The buttons for closing and for columns show an icon alone, so aria-label gives
  // them a name. The 'Outline' button is a plain element that borrows the toolbar classes with
  // pressed fixed to true, so it keeps that look when clicked.
  return (
    <Section id="buttons">
      <Gallery label="Sizes">
        {(['default', 'sm', 'xs'] as const).map((size) => (
          <SizeRow key={size} size={size}>
            <Button size={size}>Button</Button>
            <Button size={size}>
              <Check />
              Button
            </Button>
          </SizeRow>
        ))}
      </Gallery>
      <Gallery label="Kinds">
        {(['default', 'sm', 'xs'] as const).map((size) => (
          <Row key={size}>
            {VARIANTS.map(([variant, words]) => (
              <Button key={variant} size={size} variant={variant}>
                {words}
              </Button>
            ))}
          </Row>
        ))}
      </Gallery>
      <Row>
        {VARIANTS.map(([variant, words]) => (
          <Button disabled key={variant} size="sm" variant={variant}>
            {words}
          </Button>
        ))}
      </Row>
      <Row>
        <ToolbarTooltip label="Hide the inbox">
          <Button size="icon" variant="ghost-toolbar">
            <PanelLeft />
          </Button>
        </ToolbarTooltip>
        <ToolbarTooltip label={isPaneOpen ? 'Hide tabs' : 'Show tabs'}>
          <Button aria-pressed={isPaneOpen} onClick={() => setPaneOpen(!isPaneOpen)} size="icon" variant="ghost-toolbar">
            <PanelRight />
          </Button>
        </ToolbarTooltip>
        <Button aria-label="Close" size="icon-sm" variant="ghost">
          <X size={14} />
        </Button>
        <Button size="sm">
          <Spinner delay={0} />
          Saving
        </Button>
        <Button asChild size="sm" variant="outline">
          <a href="#kit">A link</a>
        </Button>
      </Row>
      <Row>
        <ButtonGroup aria-label="Text">
          <Button size="sm" variant="outline">
            Left
          </Button>
          <Button size="sm" variant="outline">
            Centre
          </Button>
          <Button size="sm" variant="outline">
            Right
          </Button>
        </ButtonGroup>
        <Toggle defaultPressed size="sm">
          Bold
        </Toggle>
        <Toggle size="sm" variant="outline">
          Lined
        </Toggle>
        <Toggle aria-label="Columns" size="sm" variant="toolbar">
          <Columns2 />
        </Toggle>
        <button className={toolbarClassName({ pressed: true, className: 'h-7 px-2' })} type="button">
          Outline
        </button>
      </Row>
      <Row>
        <GlyphButton>Ask about this</GlyphButton>
        <GlyphButton size="sm">New skill</GlyphButton>
        <GlyphButton disabled size="sm">
          Connect
        </GlyphButton>
      </Row>
    </Section>
  )
}

/**
 * Fields here keep their own values, and nothing is read back or saved. Controls without visible
 * text of their own carry an aria-label, which is their only name for assistive technology.
 */
export function FieldsAndChoices() {
  // The mixed look needs a controlled value. Once the checkbox reports a change, that value
  // replaces 'indeterminate', and nothing here sets it back, so the mixed state returns when the
  // section mounts again.
  const [mixed, setMixed] = useState<CheckedState>('indeterminate')
  // The second select has no default, so it shows its placeholder, and its 60 entries make a list
  // long enough to scroll. Values are strings counted from 0 while labels count from 1: the first
  // is '0' with 'Month 1', the last '59' with 'Month 60'. The 'none' tab has no content of its
  // own, which works because its trigger is disabled and cannot be chosen.
  return (
    <Section id="fields">
      <Input aria-label="City" defaultValue="Ghent" />
      <Input aria-label="Folder" placeholder="Name of the folder" />
      <Input aria-invalid aria-label="Address" defaultValue="not an address" />
      <InputGroup>
        <InputGroupAddon>
          <Search size={14} />
        </InputGroupAddon>
        <InputGroupInput aria-label="Search" placeholder="Search" />
        <InputGroupAddon align="inline-end">
          <InputGroupButton>Clear</InputGroupButton>
        </InputGroupAddon>
      </InputGroup>
      <Textarea aria-label="Note" placeholder="A note that grows with its words" />
      <Row>
        <Select defaultValue="week">
          <SelectTrigger aria-label="When">
            <SelectValue />
          </SelectTrigger>
          <SelectContent align="end" position="popper">
            <SelectItem value="day">Each day</SelectItem>
            <SelectItem value="week">Each week</SelectItem>
            <SelectItem disabled value="never">
              Never
            </SelectItem>
          </SelectContent>
        </Select>
        <Select>
          <SelectTrigger aria-label="Month" size="sm">
            <SelectValue placeholder="Pick a month" />
          </SelectTrigger>
          <SelectContent>
            {Array.from({ length: 60 }, (_, index) => (
              <SelectItem key={index} value={`${index}`}>
                Month {index + 1}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </Row>
      <Row>
        <Switch aria-label="On" defaultChecked />
        <Switch aria-label="Off" />
        <Switch aria-label="Locked" defaultChecked disabled />
        <Checkbox aria-label="Checked" defaultChecked />
        <Checkbox aria-label="Unchecked" />
        <Checkbox aria-label="Some" checked={mixed} onCheckedChange={setMixed} />
        <Checkbox aria-label="Locked" defaultChecked disabled />
        <Badge>v3</Badge>
        <Badge variant="outline">Missing</Badge>
        <Badge variant="destructive">Failed</Badge>
      </Row>
      <RadioGroup aria-label="Theme" defaultValue="system">
        {['system', 'light', 'dark'].map((theme) => (
          <Label key={theme}>
            <RadioGroupItem value={theme} />
            {theme}
          </Label>
        ))}
      </RadioGroup>
      <Progress aria-label="Upload" value={62} />
      <Tabs defaultValue="words">
        <TabsList>
          <TabsTrigger value="words">Words</TabsTrigger>
          <TabsTrigger value="numbers">Numbers</TabsTrigger>
          <TabsTrigger disabled value="none">
            None
          </TabsTrigger>
        </TabsList>
        <TabsContent value="words">One, two, three</TabsContent>
        <TabsContent value="numbers">1, 2, 3</TabsContent>
      </Tabs>
    </Section>
  )
}
