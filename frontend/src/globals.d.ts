declare module 'virtual:licences' {
  const licences: { names: string[]; text: string }[]
  export default licences
}
