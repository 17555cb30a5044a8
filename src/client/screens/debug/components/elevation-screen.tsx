/*
 * Draws the app's shadows as a page of sample cards, grouped into ramps. All content comes from
 * one constant table: the screen walks the ramps, then the levels of each, and puts the level's
 * class on an otherwise identical card. Adding or reordering a shadow therefore means editing the
 * table, not the markup.
 */
import { cn } from '../../../kit/tools/cn.ts'
import { DebugPageScroller } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'

/**
 * `shadow` is the whole class name put on the sample card, and `name` is the caption and the React
 * key, so names must differ within a ramp. Without `usedBy` the caption falls back to a sentence
 * saying nothing uses the level, as it does for `2xl`.
 */
type Level = { name: string; shadow: string; usedBy?: string }
/**
 * The title doubles as the React key of its section, so no two ramps may share one.
 */
type Ramp = { title: string; description: string; levels: readonly Level[] }

/**
 * Array order is the order on the page. The class names are spelled out in full because Tailwind
 * finds classes by scanning source text; one assembled from `name` at run time, such as `shadow-`
 * plus `xs`, would not be found. The `usedBy` texts are written by hand and checked by nothing, so
 * they need an edit when a component changes its shadow.
 */
const ramps: readonly Ramp[] = [
  {
    title: 'With a ring',
    description: 'Each step adds a hairline ring around the shadow, so a card keeps its edge on a background of the same color.',
    levels: [
      { name: 'xs', shadow: 'shadow-xs', usedBy: 'Checkboxes, switches, file thumbnails' },
      { name: 'sm', shadow: 'shadow-sm', usedBy: 'Inputs, default buttons, cards' },
      { name: 'md', shadow: 'shadow-md', usedBy: 'Onboarding cards' },
      { name: 'lg', shadow: 'shadow-lg', usedBy: 'Dialogs, sheets, the omnibar' },
      { name: 'xl', shadow: 'shadow-xl', usedBy: 'The inbox peek, drop targets' },
      { name: '2xl', shadow: 'shadow-2xl' },
      { name: '3xl', shadow: 'shadow-3xl' },
    ],
  },
  {
    title: 'Soft',
    description: 'The same steps without the ring, for something that already has a border or sits on a different color.',
    levels: [
      { name: 'xs-soft', shadow: 'shadow-xs-soft', usedBy: 'The tab up, the address field' },
      { name: 'sm-soft', shadow: 'shadow-sm-soft', usedBy: 'The message composer' },
      { name: 'md-soft', shadow: 'shadow-md-soft', usedBy: 'Empty-state icons' },
      { name: 'lg-soft', shadow: 'shadow-lg-soft', usedBy: 'The jump-to-latest button' },
      { name: 'xl-soft', shadow: 'shadow-xl-soft', usedBy: 'The floating chat, drafts' },
      { name: '2xl-soft', shadow: 'shadow-2xl-soft' },
      { name: '3xl-soft', shadow: 'shadow-3xl-soft' },
    ],
  },
  {
    title: 'Floating',
    description:
      'For what floats over whatever is underneath, like menus, popovers, tooltips and toasts. In dark mode the ring is solid, so nothing passing under a menu shows through its edge.',
    levels: [
      { name: 'float-sm', shadow: 'shadow-float-sm', usedBy: 'Menus, popovers, selects' },
      { name: 'float-md', shadow: 'shadow-float-md', usedBy: 'Tooltips, toasts' },
      { name: 'float-lg', shadow: 'shadow-float-lg', usedBy: 'The mention menu, submenus' },
    ],
  },
]

/** Every shadow, with examples of where it is used. */
export const ElevationScreen = () => (
  <DebugPageScroller className="@container">
    <div className="grid gap-10 px-9 py-7 text-sm">
      <Lead>
        The shadows the app lifts things off the page with. Each one changes with the theme, so look at this page in light and dark mode.
      </Lead>
      {ramps.map(({ description, levels, title }) => (
        <section className="grid gap-4" key={title}>
          <div className="grid gap-1">
            <h2 className="text-base font-semibold">{title}</h2>
            <Lead>{description}</Lead>
          </div>
          <div className="grid grid-cols-2 gap-x-8 gap-y-7 @3xl:grid-cols-4">
            {levels.map(({ name, shadow, usedBy = 'Nothing uses this one yet.' }) => (
              <figure className="grid gap-3" key={name}>
                <div className={cn('aspect-4/3 rounded-xl bg-card', shadow)} />
                <figcaption>
                  <code className="font-mono text-xs">{name}</code>
                  <p className="text-xs text-muted-foreground">{usedBy}</p>
                </figcaption>
              </figure>
            ))}
          </div>
        </section>
      ))}
    </div>
  </DebugPageScroller>
)
