/** The version of the program that this page was built for. */
declare const VELITH_VERSION: string

declare module 'virtual:licences' {
  const licences: { names: string[]; text: string }[]
  export default licences
}
