const SHOWN_MS = 900
/** The box, or what replaces it until a model is available. */
const PLACES = ['[data-slot=composer]', 'section > :last-child']

/** Handles a click on "New" while a new chat is already open: highlights its box and focuses it. */
export function pointAtNewChat(): void {
  const screen = document.querySelector('[data-app-tab-active] [data-slot=new-chat]')
  const place = PLACES.map((each) => screen?.querySelector<HTMLElement>(each)).find((each) => each)
  if (!place) return
  const ring = { outline: '3px solid color-mix(in srgb, var(--ring) 50%, transparent)', outlineOffset: '0px' }
  place.animate([ring, { ...ring, offset: 0.6 }, { ...ring, outlineColor: 'transparent' }], { duration: SHOWN_MS, easing: 'ease-out' })
  place.querySelector<HTMLElement>('[contenteditable=true], button, input')?.focus()
}
