/*
 * Draws the playback bar: step and play buttons, a slider over the frames, and menus for arrival
 * and speed. It holds no state of its own. The position comes from the player, the chosen timing
 * from the props, and each change goes back through a callback. Which speed menu is shown depends
 * on whether an arrival is chosen.
 */
import { ChevronLeft, ChevronRight, Pause, Play } from 'lucide-react'
import { Button } from '../../../kit/ui/button.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { ARRIVAL_PROFILES, type ArrivalName } from './arrival-profiles.ts'
import type { Player } from './use-player.ts'

/**
 * Stands for an undefined arrival in the menu, whose values are strings, and is turned back into
 * undefined on choice. It must differ from the names of the arrival profiles.
 */
const ONE_BY_ONE = 'One by one'
/**
 * Multiples of the arrival's own pace, offered only while an arrival is chosen.
 */
const RATES = [0.1, 0.25, 0.5, 1, 2, 4, 8]
/**
 * Frames a second, offered only when frames are played one by one.
 */
const SPEEDS = [1, 2, 4, 10, 30]

type PlayerControlsProps = {
  /** How the reply arrives. Without it, the time between frames is constant. */
  arrival: ArrivalName | undefined
  /**
   * At least 1, because the slider runs from 0 to one less than this. PlayedScenario mounts the
   * viewer only for a scenario that has frames.
   */
  frameCount: number
  onArrival: (arrival: ArrivalName | undefined) => void
  onRate: (rate: number) => void
  onSpeed: (speed: number) => void
  player: Player
  /**
   * Should be one of the listed rates, since the menu finds its current option by comparing
   * strings, such as "0.25".
   */
  rate: number
  speed: number
}

export function PlayerControls({ arrival, frameCount, onArrival, onRate, onSpeed, player, rate, speed }: PlayerControlsProps) {
  // The index counts from 0 and the label from 1: with 40 frames, index 39 reads "40 of 40" and
  // disables the button for going on.
  const { goTo, index, isPlaying, step, togglePlaying } = player
  return (
    <div aria-label="Playback" className="flex shrink-0 flex-wrap items-center gap-2 border-t border-border px-3 py-1.5" role="group">
      <span className="flex items-center">
        <ToolbarTooltip label="One frame back">
          <Button aria-label="One frame back" disabled={index === 0} onClick={() => step(-1)} size="icon" type="button" variant="ghost">
            <ChevronLeft size={16} />
          </Button>
        </ToolbarTooltip>
        <ToolbarTooltip label={isPlaying ? 'Pause' : 'Play'}>
          <Button aria-label={isPlaying ? 'Pause' : 'Play'} onClick={togglePlaying} size="icon" type="button" variant="ghost">
            {isPlaying ? <Pause size={14} /> : <Play size={14} />}
          </Button>
        </ToolbarTooltip>
        <ToolbarTooltip label="One frame on">
          <Button
            aria-label="One frame on"
            disabled={index === frameCount - 1}
            onClick={() => step(1)}
            size="icon"
            type="button"
            variant="ghost"
          >
            <ChevronRight size={16} />
          </Button>
        </ToolbarTooltip>
      </span>
      <input
        aria-label="Frame"
        className="min-w-24 flex-1 accent-brand"
        max={frameCount - 1}
        min={0}
        onChange={({ target }) => goTo(target.valueAsNumber)}
        type="range"
        value={index}
      />
      <span className="text-xs text-muted-foreground tabular-nums" data-slot="frame-count">
        {index + 1} of {frameCount}
      </span>
      <Choice
        label="Arrival"
        onChange={(name) => onArrival(name === ONE_BY_ONE ? undefined : (name as ArrivalName))}
        options={[...Object.keys(ARRIVAL_PROFILES), ONE_BY_ONE].map((name) => [name, name])}
        value={arrival ?? ONE_BY_ONE}
      />
      {arrival ? (
        <Choice
          label="Speed"
          onChange={(chosen) => onRate(Number(chosen))}
          options={RATES.map((each) => [`${each}`, `${each}×`])}
          value={`${rate}`}
        />
      ) : (
        <Choice
          label="Speed"
          onChange={(chosen) => onSpeed(Number(chosen))}
          options={SPEEDS.map((each) => [`${each}`, `${each} a second`])}
          value={`${speed}`}
        />
      )}
    </div>
  )
}

/**
 * Options are pairs of the value that is reported and the words that are shown. Numbers travel as
 * strings and are converted back by the caller's handler.
 */
type ChoiceProps = { label: string; onChange: (value: string) => void; options: readonly (readonly [string, string])[]; value: string }

const Choice = ({ label, onChange, options, value }: ChoiceProps) => (
  <Select onValueChange={onChange} value={value}>
    <SelectTrigger aria-label={label} size="sm">
      <SelectValue />
    </SelectTrigger>
    <SelectContent>
      {options.map(([id, words]) => (
        <SelectItem key={id} value={id}>
          {words}
        </SelectItem>
      ))}
    </SelectContent>
  </Select>
)
