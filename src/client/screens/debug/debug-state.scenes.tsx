/*
 * Draws a small page whose address is typed into a field, without a router. The typed text serves
 * both as the search and as the history step, so typing an earlier text again acts like Back. Of
 * the slots only `alone` is given, so the header's text is drawn nowhere.
 */
import { useState } from 'react'
import { DebugAddressContext, readDebugSearch } from './debug-address.ts'
import { DebugHeaderEnd, DebugSlotsContext } from './debug-header.tsx'
import { DebugPageScroller, DebugState } from './debug-state.tsx'

/** A page with three tall states, at the address in the field. */
export function Page() {
  const [address, setAddress] = useState('')
  // Null at the first render. Setting the element renders again and gives the state its layer.
  const [alone, setAlone] = useState<HTMLElement | null>(null)
  return (
    <DebugAddressContext value={{ pathname: '/debug/x', search: readDebugSearch(address), step: address, go() {} }}>
      <DebugSlotsContext value={{ alone }}>
        <input aria-label="Address" onChange={({ target }) => setAddress(target.value)} value={address} />
        <DebugHeaderEnd>Nowhere</DebugHeaderEnd>
        <div style={{ height: 400 }}>
          <DebugPageScroller>
            {['first', 'second', 'third'].map((id) => (
              <DebugState id={id} key={id}>
                <p style={{ height: 900 }}>{id}</p>
              </DebugState>
            ))}
          </DebugPageScroller>
        </div>
        <div data-testid="alone" ref={setAlone} />
      </DebugSlotsContext>
    </DebugAddressContext>
  )
}
