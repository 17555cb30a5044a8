/** The outline of the app's logo, in a box of 72 by 72. */
export const TESSELWICK_MARK_PATH =
  'M20 6h32a14 14 0 0 1 14 14v32a14 14 0 0 1-14 14h-32a14 14 0 0 1-14-14v-32a14 14 0 0 1 14-14ZM55 17h-19a19 19 0 0 0-19 19v19h19a19 19 0 0 0 19-19Z'
