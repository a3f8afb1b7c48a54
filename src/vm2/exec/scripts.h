// From a parsed file to running scripts.
#pragma once

#include "vm2/core/atom.h"

namespace ork2 {

class CodeContext;
class ConstantPool;
class DomainEnv;
class OrkCore;
class ScriptEnv;
class Toplevel;

// Runs the core library for a new security domain. `domainEnv` belongs to the core's builtin domain and has
// no toplevel yet.
Toplevel* startToplevel(OrkCore& core, DomainEnv& domainEnv);

// Lets other code find what the file's scripts define; each of them runs when one of its names is first used.
// Answers the last one, which is the file's entry.
ScriptEnv* prepareScripts(ConstantPool& pool, DomainEnv& domainEnv, CodeContext* context);

}  // namespace ork2
