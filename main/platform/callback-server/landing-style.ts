/** The look of the app's windows, reduced to what a landing page needs. */
export const LANDING_STYLE = `
:root {
  color-scheme: light dark;
  --shell: light-dark(oklch(0.949 0.0075 72), oklch(0.178 0.0055 58));
  --card: light-dark(oklch(1 0 0), oklch(0.25 0.0065 58));
  --foreground: light-dark(oklch(0.265 0.012 60), oklch(0.915 0.008 85));
  --muted-foreground: light-dark(oklch(0.475 0.012 70), oklch(0.72 0.01 82));
  --border: light-dark(oklch(0.35 0.03 62 / 13%), oklch(0.95 0.02 75 / 11%));
  --secondary: light-dark(oklch(0.35 0.03 62 / 9%), oklch(0.95 0.02 75 / 11%));
  --brand: light-dark(oklch(0.45 0.077 212), oklch(0.55 0.085 212));
  --brand-ink: light-dark(oklch(0.44 0.077 212), oklch(0.79 0.078 205));
  --warning-ink: light-dark(oklch(0.48 0.099 67), oklch(0.82 0.105 82));
}
body {
  margin: 0;
  min-height: 100vh;
  display: grid;
  place-items: center;
  background: var(--shell);
  color: var(--foreground);
  font: 14px / 22px system-ui, -apple-system, "Segoe UI", "Noto Sans", sans-serif;
}
main {
  box-sizing: border-box;
  width: min(400px, 100vw - 32px);
  padding: 40px 32px 32px;
  display: grid;
  justify-items: center;
  gap: 8px;
  text-align: center;
  background: var(--card);
  border: 1px solid var(--border);
  border-radius: 16px;
}
.picture { display: flex; align-items: center; gap: 12px; margin-bottom: 12px; }
.picture svg, .picture img { width: 44px; height: 44px; border-radius: 10px; display: block; }
.app { fill: var(--brand-ink); fill-rule: evenodd; }
.line { fill: none; stroke: var(--warning-ink); stroke-width: 1.5; stroke-linecap: round; stroke-linejoin: round; }
.dimmed { opacity: 0.5; filter: grayscale(1); }
h1 { margin: 0; font-size: 22px; line-height: 30px; font-weight: 600; text-wrap: balance; overflow-wrap: anywhere; }
p { margin: 0; color: var(--muted-foreground); text-wrap: pretty; }
.account {
  max-width: 100%;
  box-sizing: border-box;
  margin-top: 8px;
  padding: 4px 12px;
  display: flex;
  align-items: center;
  gap: 8px;
  border: 1px solid var(--border);
  border-radius: 999px;
  font-size: 13px;
}
.account img { width: 16px; height: 16px; }
.account span:nth-of-type(1) { color: var(--foreground); overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.reference { font-size: 12px; font-variant-numeric: tabular-nums; user-select: all; }
.button {
  margin-top: 16px;
  padding: 7px 16px;
  border-radius: 8px;
  background: var(--brand);
  color: oklch(0.99 0.004 200);
  font-weight: 500;
  text-decoration: none;
}
.button.secondary { margin-top: 4px; background: var(--secondary); color: var(--foreground); }
.button:focus-visible { outline: 3px solid color-mix(in oklab, var(--brand-ink) 50%, transparent); }
@media (prefers-reduced-motion: no-preference) {
  .arrives .picture { animation: arrive 300ms cubic-bezier(0.2, 0.8, 0.2, 1); }
  @keyframes arrive { from { opacity: 0; transform: translateY(8px) scale(0.92); } }
}
`
