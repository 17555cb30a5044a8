/** Marks that the build takes into the app, as text. */
declare module '@lobehub/icons-static-svg/icons/*' {
  const svg: import('./vendor-mark.tsx').ShippedSvg
  export default svg
}
