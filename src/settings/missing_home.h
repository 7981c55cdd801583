// Machines without HOME, as services and containers often are.
#pragma once

namespace brask {

// Sets HOME as the user database has it. Data that are at the places for those without a home stay
// there as long as there are none at home. Throws Failure when a directory of somebody else is all
// that is left. To be called first of all, while the process has one thread only.
void provide_home();

}  // namespace brask
