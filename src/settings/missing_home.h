// Machines without HOME, as services and containers often are, and places that are gone.
#pragma once

namespace brask {

// Sets HOME as the user database has it. Data that are at the places for those without a home stay
// there as long as there are none at home. Throws Failure when a directory of somebody else is all
// that is left. To be called first of all, while the process has one thread only.
void provide_home();

// Forgets a TMPDIR to which nobody can write, such as that of a batch job or a shell that has ended
// since: what needs a place for a moment would fail. To be called before that.
void forget_lost_temporary_directory();

}  // namespace brask
