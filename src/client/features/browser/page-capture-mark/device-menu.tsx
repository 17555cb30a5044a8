/*
 * Draws a button that names the picked device and opens a list of all devices of its kind. It
 * keeps no choice of its own: a pick only reports the device id, and the button changes its name
 * once the caller passes that id back.
 */
import { ChevronDown } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { deviceName } from './device-words.ts'

type DeviceMenuProps = {
  devices: readonly Pick<MediaDeviceInfo, 'deviceId' | 'label'>[]
  /** Drawn at the end of the trigger. */
  end?: ReactNode
  icon: ReactNode
  /** The name for this kind of device. */
  label: string
  onPick: (deviceId: string) => void
  picked: string | undefined
}

/** Chooses which device of a kind a page gets. */
export function DeviceMenu({ devices, end, icon, label, onPick, picked }: DeviceMenuProps) {
  // Uses || because an unlabelled device gives an empty string, which ?? would let through. "USB
  // Camera (046d:0825)" becomes "USB Camera".
  const nameOf = (device: { label: string } | undefined) => deviceName(device?.label ?? '') || label
  // Equals the label if nothing listed is picked. The spoken name then leaves out the prefix,
  // which avoids "Microphone: Microphone". Otherwise it needs both parts, because an aria-label
  // replaces the visible text.
  const name = nameOf(devices.find(({ deviceId }) => deviceId === picked))
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          aria-label={name === label ? label : `${label}: ${name}`}
          className="w-full justify-start"
          disabled={!devices.length}
          size="sm"
          type="button"
          variant="secondary"
        >
          {icon}
          <span className="min-w-0 flex-1 truncate text-left">{name}</span>
          {end}
          <ChevronDown className="opacity-50" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="min-w-(--anchor-width)">
        <DropdownMenuRadioGroup onValueChange={(deviceId: string) => onPick(deviceId)} value={picked ?? ''}>
          {devices.map((device) => (
            <DropdownMenuRadioItem closeOnClick key={device.deviceId} value={device.deviceId}>
              {nameOf(device)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
