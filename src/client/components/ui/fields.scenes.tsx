/*
 * Small scenes that put the kit's pieces into fixed states: an input between two addons, a long
 * list under zoom, and a pair of tooltips that differ in one property. The scenes are independent
 * of each other, and the last alone keeps state.
 */
import { useState } from 'react'
import { AppZoomContext } from '../../hooks/use-app-zoom-style.ts'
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

/**
 * A hundred rows outgrow most windows, so the panel must scroll wherever its height is bounded,
 * here at a zoom of 1.5.
 */
export const ZoomedList = () => (
  <AppZoomContext value={1.5}>
    <div className="p-10">
      <Popover>
        <PopoverTrigger asChild>
          <Button>All</Button>
        </PopoverTrigger>
        <PopoverContent className="overflow-y-auto">
          {Array.from({ length: 100 }, (_, index) => (
            <p key={index}>{index}</p>
          ))}
        </PopoverContent>
      </Popover>
    </div>
  </AppZoomContext>
)

/** A row whose control appears under the pointer. */
export function Hints() {
  // Both buttons raise this one count, so a press on either draws both tooltips anew.
  const [presses, setPresses] = useState(0)
  // The first pass, `held`, leaves the tooltip's content hoverable; the second, `passed`, turns
  // that off.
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
