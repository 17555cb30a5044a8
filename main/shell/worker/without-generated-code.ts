import { config } from 'zod'

// While a script runs, the interpreter refuses functions that are made from text, as zod makes them for speed. Import this first, because
// schemas look at the setting when they are created.
config({ jitless: true })
