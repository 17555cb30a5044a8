/** Google's logo as strokes with a width of 4 in a box of 24 by 24, each with its colour. */
export const GOOGLE_MARK = [
  { colour: '#ea4335', path: 'M5.64 6.36A8.5 8.5 0 0 1 18 6' },
  { colour: '#fbbc05', path: 'M5.64 17.64A8.5 8.5 0 0 1 5.64 6.36' },
  { colour: '#34a853', path: 'M17.7 18.3A8.5 8.5 0 0 1 5.64 17.64' },
  { colour: '#4285f4', path: 'M12 12H20.5A8.5 8.5 0 0 1 17.7 18.3' },
]
