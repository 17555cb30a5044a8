/*
 * Small pages that the field tests open one at a time. Most are plain markup around one component,
 * with test ids or labels to find the elements by. Where a test needs to know what happened
 * inside, the scene writes it to the document title: ZoomedList adds a word for each pick, and
 * Targets replaces the title with its latest answer.
 */
import { ZoomRoot } from '../../common/base/zoom-root.tsx'
import { useState } from 'react'
import { AppZoomContext } from '../hooks/use-app-zoom-style.ts'
import { isTypingTarget } from '../tools/is-typing-target.ts'
import { Button } from './button.tsx'
import { InputGroup, InputGroupAddon, InputGroupButton, InputGroupInput } from './input-group.tsx'
import { Popover, PopoverContent, PopoverTrigger } from './popover.tsx'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from './tooltip.tsx'

export const Search = () => (
  <InputGroup data-testid="group">
    <InputGroupAddon>Find</InputGroupAddon>
    <InputGroupInput aria-label="Search" />
    <InputGroupAddon align="inline-end">
      <InputGroupButton>Clear</InputGroupButton>
    </InputGroupAddon>
  </InputGroup>
)

export function ZoomedList() {
  const [isOpen, setOpen] = useState(false)
  // Appends to the title instead of setting it, so that two picks can be told apart from one.
  const pick = () => {
    document.title += ' picked'
    setOpen(false)
  }
  // The context carries the zoom value only and does not enlarge the button here, so a larger
  // panel shows that the panel itself used the value.
  return (
    <AppZoomContext value={1.5}>
      <div className="p-10">
        <Popover onOpenChange={setOpen} open={isOpen}>
          <PopoverTrigger asChild>
            <Button>All</Button>
          </PopoverTrigger>
          <PopoverContent className="overflow-y-auto">
            <Button onClick={pick}>Pick</Button>
            {Array.from({ length: 100 }, (_, index) => (
              <p key={index}>{index}</p>
            ))}
          </PopoverContent>
        </Popover>
      </div>
    </AppZoomContext>
  )
}

/** A row whose button appears under the pointer. */
export function Hints() {
  // Changing the count renders both rows again after a click, so the tooltip has to stay closed
  // through a render as well.
  const [presses, setPresses] = useState(0)
  // With no delay, a tooltip opens as soon as the pointer or the focus arrives. The row "held"
  // keeps the default, where the pointer may move onto the tooltip, and "passed" turns that off.
  return (
    <TooltipProvider delayDuration={0}>
      {[false, true].map((isPassedThrough) => (
        <div className="p-10" data-testid={isPassedThrough ? 'passed' : 'held'} key={`${isPassedThrough}`}>
          <Tooltip disableHoverableContent={isPassedThrough}>
            <TooltipTrigger asChild>
              <Button onClick={() => setPresses(presses + 1)}>Star</Button>
            </TooltipTrigger>
            <TooltipContent side="bottom">Keeps the chat on top</TooltipContent>
          </Tooltip>
        </div>
      ))}
    </TooltipProvider>
  )
}

/** Each element says whether keys pressed in it are typed text. */
export const Targets = () => (
  <div
    onClick={({ target }) => {
      // One handler on the wrapper serves all elements through bubbling. It asks about the target,
      // the innermost element clicked: for the editable text that is the bold element inside, and
      // for the picture it can be the rectangle.
      document.title = `${isTypingTarget(target)}`
    }}
  >
    <input data-testid="text" />
    <input data-testid="checkbox" type="checkbox" />
    <textarea data-testid="textarea" />
    <div contentEditable suppressContentEditableWarning>
      <b data-testid="editable">Words</b>
    </div>
    <button data-testid="button" type="button">
      Go
    </button>
    <svg data-testid="picture" height="20" width="20">
      <rect height="20" width="20" />
    </svg>
    <p data-testid="plain">Words</p>
  </div>
)

/** A window with more content than fits, and text for screen readers all the way down. */
export const LongPage = () => (
  <ZoomRoot>
    <div className="h-full overflow-auto">
      {Array.from({ length: 80 }, (_, index) => (
        <p key={index}>
          {index} <span className="sr-only">o’clock</span>
        </p>
      ))}
    </div>
  </ZoomRoot>
)

/**
 * The sentence is much longer than the 7.5rem box, so it has to be cut. Arabic runs from right to
 * left, which shows whether the end is cut and not the beginning.
 */
export const LongTitle = () => <p className="w-30 truncate">رحلة الربيع مع الجوقة الكبيرة إلى المدينة القديمة</p>
