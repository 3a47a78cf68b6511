// What this computer allows its agents.
export { capabilityNames, capabilitySwitches } from './capabilities.ts';
