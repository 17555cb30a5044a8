/*
 * Lays out the controls page in two tabs: one flows the sections of sample controls through
 * columns, the other compares spinner sizes. Most sections come from neighbouring modules, while
 * the cards in text are put together here from a Markdown sample.
 */
import { ArrowUpRight } from 'lucide-react'
import { TabbedPage } from '../../tabbed-page.tsx'
import { Buttons, FieldsAndChoices, TextAndSurfaces } from './controls.tsx'
import { Dialogs, Layout } from './dialogs.tsx'
import { Floating, Lists, Waiting } from './surfaces.tsx'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { FaviconFallback } from '../../../../common/links/site-icon.tsx'
import { Markdown } from '../../../../common/markdown/markdown.tsx'
import { Prose } from '../../../../common/markdown/prose.tsx'
import { Row, Section } from './section.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { DebugState } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'

/**
 * The column count follows the width of the container, not the window: one column at first, then
 * two, then three.
 */
const FormElementsTab = () => (
  <div className="gap-x-11 @3xl:columns-2 @6xl:columns-3">
    <TextAndSurfaces />
    <Buttons />
    <FieldsAndChoices />
    <Waiting />
    <Floating />
    <Lists />
    <Dialogs />
    <Layout />
    <CardsInText />
  </div>
)

/** The basic controls by size and state, in the window's theme and zoom. */
export const ControlsScreen = () => <TabbedPage pageId="controls" tabs={TABS} />

/**
 * The backticks are escaped because the sample is itself a template literal. It holds a fenced
 * block marked 'message' and then links to a note, a memory and a settings page.
 */
const MESSAGE = `\`\`\`message
To: Marta <marta@choir.example>, Jonas
Subject: Seats in the coach

Could you tell me by Friday how many of us come?
\`\`\`

See [the plan](My Notes/plan.md), [your memory of it](tesselwick://memory/Tour) and [Settings](tesselwick://settings/zoom).`

const CardsInText = () => (
  <Section id="cards-in-text">
    <Prose headings="session" size="md">
      <Markdown markdown={MESSAGE} />
    </Prose>
    <Row>
      {['coaches.example', 'www.ghent.example', '127.0.0.1'].map((host) => (
        <FaviconFallback key={host} label={host} />
      ))}
      <IconButton icon={ArrowUpRight} tooltip="Open in its own window" />
    </Row>
  </Section>
)

const SIZES = [
  { className: 'size-3', label: 'In a small button', thickness: 1.5 },
  { className: 'size-4', label: 'In a row', thickness: 2 },
  { className: 'size-5', label: 'Over a picture', thickness: 2 },
  { className: 'size-8', label: 'On a page', thickness: 3 },
] as const

/**
 * A delay of 0 skips the usual wait. Each ring is centred in a box of height 8, as tall as the
 * largest ring, so the captions line up.
 */
const SpinnerTab = () => (
  <>
    <Lead>
      The ring the app turns while something loads. Most spinners wait a moment before they appear, so a quick load shows nothing. These all
      appear at once.
    </Lead>
    <DebugState className="flex flex-wrap gap-8" id="spinner-sizes">
      {SIZES.map(({ className, label, thickness }) => (
        <figure className="grid justify-items-center gap-1" key={label}>
          <span className="grid h-8 place-items-center">
            <Spinner className={className} delay={0} thickness={thickness} />
          </span>
          <figcaption className="text-xs text-muted-foreground">{label}</figcaption>
        </figure>
      ))}
    </DebugState>
  </>
)

/**
 * Must stay below both tab components, because the object reads them as the module loads.
 * ControlsScreen can stand above it since it reads TABS only when it renders.
 */
const TABS = { pieces: FormElementsTab, spinner: SpinnerTab }
