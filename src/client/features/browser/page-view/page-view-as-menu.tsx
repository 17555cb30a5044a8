import { useAtom } from 'jotai'
import { MonitorSmartphone } from 'lucide-react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import {
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { EMULATED_DEVICES, emulatedDevicesAtom } from '../panel/page-hosts.ts'

const ACTUAL_SIZE = 'actual-size'

/** Chooses the size at which a page is laid out: its own, or that of a device. */
export function PageViewAsMenu({ disabled, targetId }: { disabled: boolean; targetId: BrowserTargetId }) {
  const [{ [targetId]: chosen, ...others }, setDevices] = useAtom(emulatedDevicesAtom)
  function choose(id: string) {
    const device = EMULATED_DEVICES.find((one) => one.id === id)
    setDevices(device ? { ...others, [targetId]: device } : others)
  }
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger disabled={disabled}>
        <MonitorSmartphone absoluteStrokeWidth size={16} strokeWidth={1.5} />
        View as
        {chosen && <DropdownMenuShortcut>{chosen.label}</DropdownMenuShortcut>}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent>
        <DropdownMenuRadioGroup onValueChange={choose} value={chosen?.id ?? ACTUAL_SIZE}>
          <DropdownMenuRadioItem value={ACTUAL_SIZE}>Actual size</DropdownMenuRadioItem>
          <DropdownMenuSeparator />
          {EMULATED_DEVICES.map(({ height, id, label, width }) => (
            <DropdownMenuRadioItem key={id} value={id}>
              {label}
              <DropdownMenuShortcut className="tabular-nums">{`${width}×${height}`}</DropdownMenuShortcut>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}
